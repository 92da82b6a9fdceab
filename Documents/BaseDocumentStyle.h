#pragma once

#include "Documents/BaseDocumentBorderStyle.h"
#include "Documents/BaseDocumentFont.h"

class BaseDocumentStylesPool;

enum class BackgroundImageMode : uint8_t { fill, fit, center };
constexpr SmartEnumBase namesOf(BackgroundImageMode) {
    return "fill, fit, center,U8";
}

enum class BackgroundImageAlignment : uint8_t {
    center_center,
    top_left,
    top_center,
    top_right,
    center_right,
    bottom_right,
    bottom_center,
    bottom_left,
    center_left,
};
constexpr SmartEnumBase namesOf(BackgroundImageAlignment) {
    return "center_center, top_left, top_center, top_right, center_right, bottom_right, bottom_center, "
           "bottom_left, center_left,U8";
}

// The look of items: colours, fonts, borders and a picture behind. What a style leaves open it takes from the
// style that it inherits from, in the end from "default".
class BaseDocumentStyle final : public BaseDocumentItem {
public:
    // A green outline, to see where frames are.
    static NN<BaseDocumentStyle> debugFramesStyle();

    // As "default" is when a layout has none: Helvetica 12, titles in 18 pt.
    BaseDocumentStyle();

    PN<BaseColor> backgroundColor() const;
    PN<BaseDocumentImage> backgroundImage() const;
    PN<BaseDocumentBorderStyle> borders() const;
    PN<BaseDocumentFont> valueFont() const;
    PN<BaseDocumentFont> titleFont() const;
    uint8_t cellMode() const;   // 255 when no style sets one
    double borderInset() const; // half of the thickest side
    BackgroundImageMode backgroundImageMode() const { return backgroundImageMode_; }
    BackgroundImageAlignment backgroundImageAlignment() const { return backgroundImageAlignment_; }

    // BaseSerializableModuleAbstract
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override;
    NN<BaseDictionary> saveToDictionary() const override;

private:
    friend class BaseDocumentStylesPool;
    void setInherits(const PN<BaseString>& parentName);
    const BaseDocumentStyle* parentStyle() const; // null for "default" and outside of a pool
    bool isInCycle() const;                       // then it has only its own values
    // The nearest style that has the value, from this one on; null when none has.
    const BaseDocumentStyle* firstWith(FunctionRef<bool(const BaseDocumentStyle&)> hasValue) const;
    template <class Value>
    PN<Value> inherited(Owned<Value> BaseDocumentStyle::*value) const;

    const BaseDocumentStylesPool* pool_ = nullptr; // holds this style
    Owned<BaseString> parentName_;                 // null for "default"
    mutable bool isInCycle_ = false;               // known and reported
    Owned<BaseDocumentFont> valueFont_ = makeObject<BaseDocumentFont>();
    Owned<BaseDocumentFont> titleFont_ = makeObject<BaseDocumentFont>("Helvetica"_S, 18.0F);
    Owned<BaseDocumentBorderStyle> borders_;
    Owned<BaseColor> backgroundColor_;
    Owned<BaseDocumentImage> backgroundImage_;
    BackgroundImageMode backgroundImageMode_ = BackgroundImageMode::fill;
    BackgroundImageAlignment backgroundImageAlignment_ = BackgroundImageAlignment::center_center;
    int8_t cellMode_ = -1; // negative: inherited
};

// The styles of a document by name. There is always one named "default".
class BaseDocumentStylesPool final : public BaseDocumentItem {
public:
    BaseDocumentStylesPool();
    ~BaseDocumentStylesPool() override; // its styles may live on, without inheritance

    // The style of that name, else "default"; null means "default" too.
    const NN<BaseDocumentStyle>& styleNamed(const PN<BaseString>& name) const;
    // False when the new name is taken, and for "default".
    bool rename(const NN<BaseString>& oldName, const NN<BaseString>& newName);

    // BaseSerializableModuleAbstract; styles by name, which replace those that are there
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override;
    NN<BaseDictionary> saveToDictionary() const override;

private:
    void add(const NN<BaseDocumentStyle>& style, const NN<BaseString>& name);

    std::map<std::string, Owned<BaseDocumentStyle>, std::less<>> styles_;
    // Most cells of a table have this style. It is never removed, so its place in the map lasts.
    const Owned<BaseDocumentStyle>& default_ = styles_["default"];
};
