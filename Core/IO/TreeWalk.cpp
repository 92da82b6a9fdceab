/*
 * Walks a tree depth first, one entry for each findNext, with a stack of folders in place of
 * recursion. Each folder on the stack holds the names still to visit. A folder that is wanted is
 * given out before its contents.
 */
#include "Core/IO/TreeWalk.h"

#include "Core/Utility/BaseThread.h"

#include <algorithm>

TreeWalk::TreeWalk(const NN<BaseString>& root, unsigned flags, const PN<BaseString>& pattern)
    : flags_(flags), pattern_(pattern) {
    enter(BaseFile::osPath(root));
}

void TreeWalk::enter(const NN<BaseString>& folder) {
    // A folder that can't be read counts as empty, and the walk goes on.
    std::vector<std::string> names =
        Platform::files().namesInFolder(folder->bytes()).value_or(std::vector<std::string>());
    // Names are taken from the back, so they are stored backwards: a, b, c as c, b, a.
    if (flags_ & SortedNames)
        std::ranges::sort(names, std::greater());
    else
        std::ranges::reverse(names);
    folders_.push_back({folder, std::move(names)});
}

void TreeWalk::findNext() {
    // The last entry is a folder, read only now that the walk goes on. This needs entry_, so it
    // comes before the reset.
    if (mustEnter_)
        enter(entry_->path());
    mustEnter_ = false;
    entry_ = nullptr;
    while (!folders_.empty() && !entry_) {
        // Not to be used after enter, which may move the vector's elements.
        Folder& folder = folders_.back();
        if (folder.names.empty()) {
            folders_.pop_back();
            continue;
        }
        BaseThread::checkCancellation();
        BaseAutoreleasePool pool;
        auto entry = makeObject<BaseFile>(folder.path->stringByAppendingPathComponent(folder.names.back()));
        folder.names.pop_back();
        const bool isSkipped = flags_ & SkipHidden && entry->isHidden();
        // Links aren't followed, so a link to a folder above can't make the walk endless.
        const bool isEntered = !isSkipped && entry->isDirectory() && !entry->isLink();
        if (!isSkipped && isWanted(*entry)) {
            entry_ = std::move(entry);
            mustEnter_ = isEntered;
        } else if (isEntered) {
            // A folder that isn't wanted itself may still hold wanted files; only a skipped hidden
            // one drops out with its contents.
            enter(entry->path());
        }
    }
}

bool TreeWalk::isWanted(const BaseFile& entry) const {
    return !(flags_ & SkipFolders && entry.isDirectory()) && !(flags_ & SkipFiles && entry.isRegularFile()) &&
           !(flags_ & SkipOthers && !entry.exists()) &&
           (!pattern_ || BaseFile::osFileNameToGeneric(entry.path())->matchesRegex(pattern_));
}

TreeWalk BaseFile::treeWalk(const NN<BaseString>& root, unsigned flags, const PN<BaseString>& pattern) {
    return TreeWalk(root, flags, pattern);
}
