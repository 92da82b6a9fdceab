/*
 * Gives equal components one shared object and writes colours as hex text, packed integers or
 * bytes. A dictionary leads from the components to a weak reference: colorWithRGBA looks there
 * first, and the destructor takes the entry out again. The other ways to make a colour scale their
 * input and end in colorWithRGBA.
 */
#include "Core/Utility/BaseColor.h"

#include "Core/Utility/BaseBuffer.h"
#include "Core/Utility/BaseDictionary.h"
#include "Core/Utility/WeakRefObject.h"

#include <cmath>
#include <cstdlib>
#include <cstring>

const char BaseColor::className[] = "BaseColor";

namespace {
// Weak references to all living colours by the bytes of their components, so that 0.0 and -0.0 differ.
BaseDictionary& livingColors() {
    static BaseDictionary& colors = *makeObject<BaseDictionary>().detach(); // outlives every thread
    return colors;
}

NN<BaseBuffer> keyFor(const std::array<float, 4>& components) {
    return BaseBuffer::bufferWithBytes(&components, sizeof(components));
}
} // namespace

NN<BaseColor> BaseColor::colorWithRGBA(float red, float green, float blue, float alpha) {
    const Components components{red, green, blue, alpha};
    const NN<BaseBuffer> key = keyFor(components);
    for (;;) {
        // Keeps a new colour alive until getAs has taken its own reference. The dictionary holds
        // it only weakly, so without this it would die as the lambda returns.
        Owned<BaseColor> made;
        const PN<WeakRefObject> reference =
            uncheckedCast<WeakRefObject>(livingColors().objectForKeyOrInsert(key, [&]() -> PN<BaseObject> {
                made = makeObject<BaseColor>(components);
                return made->getWeakReference();
            }));
        if (PN<BaseColor> color = WeakRefObject::getAs<BaseColor>(reference))
            return std::move(color).nonNull();
        // That colour is being destroyed and has not removed its entry yet.
        livingColors().removeObjectForKey(key, reference.get());
    }
}

BaseColor::~BaseColor() {
    // The reference goes along with the key because another thread may already have put a new
    // colour under the same components.
    livingColors().removeObjectForKey(keyFor(components_), getWeakReference().get());
}

NN<BaseColor> BaseColor::colorWithRGBA255(float red, float green, float blue, float alpha) {
    // Multiplied in double and narrowed once, so 255 becomes exactly 1, which hexString needs to
    // leave an opaque alpha out.
    const auto fraction = [](float component) { return static_cast<float>(component * (1.0 / 255)); };
    return colorWithRGBA(fraction(red), fraction(green), fraction(blue), fraction(alpha));
}

PN<BaseColor> BaseColor::colorWithHexString(const PN<BaseString>& text) {
    if (!text || text->length() < 7 || text->characterAtIndex(0) != '#')
        return nullptr;
    const auto component = [&](int64_t index) {
        // strtol stops at the first character that is no hex digit: "f-" gives 15, "1x" gives 1
        // and "gg" gives 0.
        const char digits[] = {text->characterAtIndex(index), text->characterAtIndex(index + 1), 0};
        return static_cast<float>(std::strtol(digits, nullptr, 16));
    };
    // Alpha is read at a length of exactly 9; a text of 8, 10 or more characters gives an opaque
    // colour.
    return colorWithRGBA255(component(1), component(3), component(5),
                            text->length() == 9 ? component(7) : 255);
}

namespace {
// Not clamped: a component beyond 1 spills into the neighbouring byte of a packed colour.
uint32_t rounded(float component) {
    // Halves go up: 0.5 gives 127.5 + 0.5 = 128, or 0x80. The step through int64_t gives a small
    // negative value a defined conversion to unsigned.
    return static_cast<uint32_t>(static_cast<int64_t>(std::floor(double{255 * component} + 0.5)));
}
} // namespace

NN<BaseString> BaseColor::hexString() const {
    FormatBuffer text;
    text.appendFormat("#%02x%02x%02x", rounded(red()), rounded(green()), rounded(blue()));
    if (alpha() != 1)
        text.appendFormat("%02x", rounded(alpha()));
    return text.makeString();
}

uint32_t BaseColor::packedTRGB() const {
    return rounded(1 - alpha()) << 24 | rounded(red()) << 16 | rounded(green()) << 8 | rounded(blue());
}

uint32_t BaseColor::packedRGBA() const {
    return rounded(alpha()) << 24 | rounded(blue()) << 16 | rounded(green()) << 8 | rounded(red());
}

std::array<uint8_t, 4> BaseColor::getRGBABytes(Premultiply premultiply) const {
    // Alpha scales the three colours but not its own byte. As the bytes are cut, 0.5 gives 127
    // here and 128 in the packed forms.
    const float factor = 255 * (premultiply == Premultiply::Yes ? alpha() : 1);
    const auto byte = [](float value) { return static_cast<uint8_t>(static_cast<int64_t>(value)); };
    return {byte(factor * red()), byte(factor * green()), byte(factor * blue()), byte(255 * alpha())};
}

bool BaseColor::isEqualToSameClass(const BaseObject& other) const {
    // Compares bits, as the dictionary's key and hash() do. With == on floats, 0.0 and -0.0 would
    // be equal and yet hash differently.
    return !std::memcmp(&components_, &static_cast<const BaseColor&>(other).components_, sizeof(components_));
}

LiteralString BaseColor::getClass() const {
    return className;
}
NN<BaseObject> BaseColor::textForFormat(uint16_t formatCode) const {
    return hexString()->textForFormat(formatCode);
}
