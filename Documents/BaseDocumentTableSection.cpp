#include "Documents/BaseDocumentTableSection.h"

#include "Core/Utility/BaseAutoreleasePool.h"
#include "Core/Utility/DebugManager.h"

#include <algorithm>

// BaseDocumentTableColumn

bool BaseDocumentTableColumn::loadFromDictionary(const NN<BaseDictionary>& dictionary) {
    width_ = BaseDictionary::doubleForKey(dictionary, "width", 40);
    return BaseDocumentItem::loadFromDictionary(dictionary);
}

NN<BaseDictionary> BaseDocumentTableColumn::saveToDictionary() const {
    const NN<BaseDictionary> dictionary = BaseDocumentItem::saveToDictionary();
    dictionary->setObjectForKey(width_, "width");
    return dictionary;
}

// BaseDocumentTableSection: loading and saving

namespace {
std::vector<std::string> namesForKey(const NN<BaseDictionary>& dictionary, KeyRef key) {
    std::vector<std::string> names;
    for (const auto& element : BaseArray::items(BaseDictionary::arrayForKey(dictionary, key)))
        if (const PN<BaseString> name = asBaseString(element))
            names.emplace_back(name->text());
    return names;
}

NN<BaseStringArray> arrayOf(const std::vector<std::string>& names) {
    auto array = makeObject<BaseStringArray>();
    for (const std::string& name : names)
        array->addObject(BaseString::stringWithText(name));
    return array;
}
} // namespace

bool BaseDocumentTableSection::loadFromDictionary(const NN<BaseDictionary>& dictionary) {
    const auto height = [&](KeyRef key) { return BaseDictionary::doubleForKey(dictionary, key, 0); };
    initialHeaderSections_ = namesForKey(dictionary, "initial-header-sections");
    headerSections_ = namesForKey(dictionary, "header-sections");
    prototypeCell_ = BaseDictionary::dictionaryForKey(dictionary, "prototype-cell");
    const PN<BaseString> mode = BaseDictionary::stringForKey(dictionary, "section-mode");
    isBreakable_ = !mode || mode->text() != "non-breakable";
    keepsWithNext_ = BaseDictionary::boolForKey(dictionary, "keep-with-next");
    alternateRowColor_ =
        BaseColor::colorWithHexString(BaseDictionary::stringForKey(dictionary, "alternate-row-color"));
    rowHeight_ = height("row-height");
    if (rowHeight_ == 0) {
        minimumRowHeight_ = height("row-height-min");
        maximumRowHeight_ = height("row-height-max");
        if (maximumRowHeight_ > 0 && minimumRowHeight_ > maximumRowHeight_) {
            maximumRowHeight_ = minimumRowHeight_;
            DebugManager::log(LogLevel::Error,
                              "Ignoring max row height as it is set to a lower value than min. Set to %f",
                              minimumRowHeight_);
        }
    }
    minimumHeight_ = height("minimum-section-height");
    alignment_ = valueNamed(BaseDictionary::stringForKey(dictionary, "alignment"), TableAlignment::undefined);
    if (!BaseDocumentItem::loadFromDictionary(dictionary))
        return false;

    columns_.clear();
    for (const std::string& name : namesForKey(dictionary, "columns-order")) {
        const PN<BaseDocumentItem> column = childNamed(BaseString::stringWithText(name), nullptr);
        if (auto* const found = dynamic_cast<BaseDocumentTableColumn*>(column.get()))
            columns_.emplace_back(found);
        else
            DebugManager::log(LogLevel::Error, "Ignoring a column as it doesn't exist %S", name);
    }
    return true;
}

NN<BaseDictionary> BaseDocumentTableSection::saveToDictionary() const {
    const NN<BaseDictionary> dictionary = BaseDocumentItem::saveToDictionary();
    const auto columnNames = makeObject<BaseStringArray>();
    for (const auto& column : columns_)
        columnNames->addObject(column->name());
    dictionary->setObjectsForKeys({{"row-height", rowHeight_},
                                   {"columns-order", columnNames},
                                   {"initial-header-sections", arrayOf(initialHeaderSections_)},
                                   {"header-sections", arrayOf(headerSections_)},
                                   {"prototype-cell", prototypeCell_},
                                   {"alignment", nameOf(alignment_)}});
    const auto saveHeight = [&](double height, KeyRef key) {
        if (height > 0)
            dictionary->setObjectForKey(height, key);
    };
    saveHeight(minimumRowHeight_, "row-height-min");
    saveHeight(maximumRowHeight_, "row-height-max");
    saveHeight(minimumHeight_, "minimum-section-height");
    if (!isBreakable_)
        dictionary->setObjectForKey("non-breakable", "section-mode");
    if (keepsWithNext_)
        dictionary->setObjectForKey(true, "keep-with-next");
    if (alternateRowColor_)
        dictionary->setObjectForKey(alternateRowColor_->hexString(), "alternate-row-color");
    return dictionary;
}

// Structure

double BaseDocumentTableSection::totalWidth() const {
    double width = 0;
    for (const auto& column : columns_)
        width += column->width();
    return width;
}

double BaseDocumentTableSection::rowHeightFor(double contentHeight) const {
    if (rowHeight_ != 0)
        return rowHeight_;
    const double height = std::max(minimumRowHeight_, contentHeight);
    return maximumRowHeight_ > 0 ? std::min(height, maximumRowHeight_) : height;
}

// Content

const TableRows& BaseDocumentTableSection::rowsInBlock(size_t block) const {
    static const TableRows none;
    return block < rows_.size() ? rows_[block] : none;
}

bool BaseDocumentTableSection::setContent(const PN<BaseObject>& content, size_t block) {
    if (rows_.size() <= block)
        rows_.resize(block + 1);
    TableRows& target = rows_[block];
    PN<BaseArray> rows = asBaseArray(content);
    if (const PN<BaseDictionary> parts = asBaseDictionary(content)) {
        rows = BaseDictionary::arrayForKey(parts, "content");
        if (!rows)
            DebugManager::log(LogLevel::Error, "Ignoring the content of section %S as it is not an array",
                              name());
        const auto image = makeObject<BaseDocumentImage>();
        if (image->setFromContent(parts))
            target.image = image;
    }
    for (const auto& row : BaseArray::items(rows)) {
        const BaseAutoreleasePool pool;
        if (asBaseArray(row) || asBaseDictionary(row))
            target.rows.push_back(rowFrom(row));
        else
            DebugManager::log(LogLevel::Error,
                              "Ignoring a row of section %S as it is neither an array nor a dictionary: %S",
                              name(), row);
    }
    return !target.rows.empty();
}

TableRow BaseDocumentTableSection::rowFrom(const NN<BaseObject>& value) const {
    const PN<BaseArray> cells = asBaseArray(value);
    const PN<BaseDictionary> namedCells = asBaseDictionary(value);
    // Rows of this section only keep others apart.
    if (cells && name() && name()->text() == "blank")
        return {};
    if ((cells ? BaseArray::count(cells) : BaseDictionary::count(namedCells)) != columns_.size())
        DebugManager::log(LogLevel::Info, "Content / Structure mismatch. Some content will be ignored.");
    TableRow row;
    row.reserve(columns_.size());
    for (uint32_t i = 0; i < columns_.size(); ++i)
        row.push_back(TableCellContent::from(
            cells ? BaseArray::objectAtIndex(cells, i)
                  : BaseDictionary::objectForKey(namedCells, columns_[i]->name().nonNull())));
    return row;
}
