/*
 * Holds the sections of a table, the order they stand in and the rows loaded into them. The
 * sections are children of this item, while order_ refers to them by name and may leave some out.
 * loadContent numbers the blocks and stores each section's rows under the block's number; an index
 * over all blocks then splits into a block and a place in order_.
 */
#include "Documents/BaseDocumentTableDatasource.h"

#include "Core/Utility/DebugManager.h"

// Loading and saving

bool BaseDocumentTableDatasource::loadFromDictionary(const NN<BaseDictionary>& dictionary) {
    // The children have to be loaded first, as the names in the order are looked up among them. A
    // name that is listed twice puts its section into the table twice.
    if (!BaseDocumentItem::loadFromDictionary(dictionary))
        return false;
    order_.clear();
    for (const auto& element : BaseArray::items(BaseDictionary::arrayForKey(dictionary, "sections-order"))) {
        const PN<BaseString> name = asBaseString(element);
        if (const PN<BaseDocumentTableSection> section = name ? sectionNamed(name.nonNull()) : nullptr)
            order_.emplace_back(section);
        else
            DebugManager::log(LogLevel::Error, "Ignoring an entry of %s as it is not an existing section: %S",
                              "sections-order", element);
    }
    repeatSection_ = BaseDictionary::stringForKey(dictionary, "repeat-section");
    return true;
}

NN<BaseDictionary> BaseDocumentTableDatasource::saveToDictionary() const {
    const auto order = makeObject<BaseStringArray>();
    for (const auto& section : order_)
        order->addObject(section->name());
    const NN<BaseDictionary> dictionary = BaseDocumentItem::saveToDictionary();
    dictionary->setObjectsForKeys({{"sections-order", order}, {"repeat-section", repeatSection_}});
    return dictionary;
}

// Sections

PN<BaseDocumentTableSection> BaseDocumentTableDatasource::sectionNamed(const NN<BaseString>& name) const {
    return PN<BaseDocumentTableSection>(
        dynamic_cast<BaseDocumentTableSection*>(childNamed(name, nullptr).get()));
}

NN<BaseString> BaseDocumentTableDatasource::Entry::name() const {
    return block == 0 ? section->name().nonNull()
                      : BaseString::stringWithFormat("%S__(%d)", section->name(), block);
}

// Looks only at the section's own block. With 3 sections, index 7 is in the block that starts at
// 6, so just 6 is examined. order_ must not be empty, or the remainder would divide by zero.
bool BaseDocumentTableDatasource::hasRowsAbove(size_t index) const {
    for (size_t i = index - index % order_.size(); i < index; ++i)
        if (!sectionAtIndex(i).rows().rows.empty())
            return true;
    return false;
}

std::vector<BaseDocumentTableDatasource::Entry>
BaseDocumentTableDatasource::sectionsNamed(const std::vector<std::string>& names, size_t block) const {
    std::vector<Entry> entries;
    for (const std::string& name : names)
        if (const PN<BaseDocumentTableSection> section = sectionNamed(BaseString::stringWithText(name)))
            entries.push_back({section.get(), section->rowsInBlock(block).rows.empty() ? 0 : block});
    return entries;
}

// Content

void BaseDocumentTableDatasource::loadContent(const PN<BaseDictionary>& content) {
    // Goes through the children, not order_, so sections outside the order lose their old rows
    // too.
    for (const auto& item : BaseTypedArray<BaseDocumentItem>::items(resolvedChildren(nullptr)))
        if (auto* const section = dynamic_cast<BaseDocumentTableSection*>(item.get()))
            section->removeAllRows();
    hasRows_ = false;

    const PN<BaseObject> sections = BaseDictionary::objectForKey(content, "sections");
    PN<BaseArray> blocks = asBaseArray(sections);
    // A single dictionary counts as a list with one block.
    if (!blocks && asBaseDictionary(sections))
        blocks = BaseArray::arrayWithObjects({sections});
    size_t block = 0;
    for (const auto& values : BaseArray::items(blocks)) {
        for (const auto& [key, value] : BaseDictionary::entries(asBaseDictionary(values))) {
            const NN<BaseString> name = asBaseString(key).nonNull();
            if (const PN<BaseDocumentTableSection> section = sectionNamed(name))
                hasRows_ |= section->setContent(value, block);
            else
                DebugManager::log(LogLevel::Warning, "Contend found for a non existing section %S", name);
        }
        // Counts blocks without usable rows too, so those after them keep their position as
        // number.
        ++block;
    }
    // At least 1, so that without content each section in the order still has its place. With 4
    // sections and 3 blocks, sectionCount is 12.
    blockCount_ = std::max<size_t>(1, block);
}
