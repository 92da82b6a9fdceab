#pragma once

#include "Core/IO/BaseFile.h"

#include <iterator>

// Walks over all that a folder holds, a folder before its contents, reading each folder when its turn comes.
// Does not follow links to folders. A loop uses it once:
//
//   for (const NN<BaseFile>& file : BaseFile::treeWalk(path, TreeWalk::SkipFolders))
//
// Throws ThreadCancelException when the calling thread has been asked to stop.
class TreeWalk {
public:
    enum Flags : uint8_t {
        SkipHidden = 4,  // names that begin with '.', and what such folders hold
        SkipFolders = 8, // but not their contents
        SkipFiles = 16,
        SkipOthers = 32,  // what is neither a file nor a folder
        SortedNames = 64, // in each folder; else in the system's order
    };

    // With a pattern, only entries whose generic path matches that regular expression.
    TreeWalk(const NN<BaseString>& root, unsigned flags, const PN<BaseString>& pattern);

    class Iterator {
    public:
        explicit Iterator(TreeWalk& walk) : walk_(walk) { ++*this; }
        const NN<BaseFile>& operator*() const { return walk_.entry_; }
        Iterator& operator++() {
            walk_.findNext();
            return *this;
        }
        bool operator==(std::default_sentinel_t) const { return !walk_.entry_; }

    private:
        TreeWalk& walk_;
    };
    Iterator begin() { return Iterator(*this); }
    std::default_sentinel_t end() const { return {}; }

private:
    struct Folder {
        Owned<BaseString> path;
        std::vector<std::string> names; // from the last to the first
    };

    void enter(const NN<BaseString>& folder);
    void findNext();
    bool isWanted(const BaseFile& entry) const;

    const unsigned flags_;
    const Owned<BaseString> pattern_;
    std::vector<Folder> folders_; // the ones that the current entry lies in
    Owned<BaseFile> entry_;       // null at the end
    bool mustEnter_ = false;      // the entry's contents come next
};
