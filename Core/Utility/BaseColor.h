#pragma once

#include "Core/Utility/BaseImmutableObject.h"

#include <array>

// An RGBA colour; its components go from 0 to 1. While a colour lives, asking for the same components gives
// the same object. Safe from any thread.
class BaseColor final : public BaseImmutableObject {
public:
    static const char className[];

    static NN<BaseColor> colorWithRGBA(float red, float green, float blue, float alpha);
    // All four components, alpha too, on a scale from 0 to 255.
    static NN<BaseColor> colorWithRGBA255(float red, float green, float blue, float alpha);
    // "#rrggbb" or "#rrggbbaa"; null for a text that is too short or does not begin with '#'.
    static PN<BaseColor> colorWithHexString(const PN<BaseString>& text);

    static NN<BaseColor> blackColor() { return colorWithRGBA(0, 0, 0, 1); }
    static NN<BaseColor> whiteColor() { return colorWithRGBA(1, 1, 1, 1); }
    static NN<BaseColor> redColor() { return colorWithRGBA(1, 0, 0, 1); }
    static NN<BaseColor> greenColor() { return colorWithRGBA(0, 1, 0, 1); }
    static NN<BaseColor> yellowColor() { return colorWithRGBA(1, 1, 0, 1); }
    static NN<BaseColor> orangeColor() { return colorWithRGBA(1, 0.5F, 0, 1); }
    // The colours of what can be tapped, and of what can't at the moment.
    static NN<BaseColor> interactiveColor() { return greenColor(); }
    static NN<BaseColor> dimmedColor() { return greenColor(); }

    ~BaseColor() override;

    float red() const { return components_[0]; }
    float green() const { return components_[1]; }
    float blue() const { return components_[2]; }
    float alpha() const { return components_[3]; }

    NN<BaseString> hexString() const; // alpha only when it is not 1
    uint32_t packedTRGB() const;      // transparency in the top byte, then red, green and blue
    uint32_t packedRGBA() const;      // red in the lowest byte, then green, blue and alpha
    enum class Premultiply { No, Yes };
    std::array<uint8_t, 4> getRGBABytes(Premultiply premultiply) const; // cut, not rounded

    // BaseImmutableObject
    uint32_t hash() const override { return hashBytes(&components_, sizeof(components_)); }

    // BaseObject
    bool isEqualToSameClass(const BaseObject& other) const override;
    LiteralString getClass() const override;
    NN<BaseObject> textForFormat(uint16_t formatCode) const override;

private:
    using Components = std::array<float, 4>;
    template <class T, class... Arguments>
    friend Owned<T> makeObject(Arguments&&...);
    explicit BaseColor(const Components& components) : components_(components) {}

    const Components components_;
};
