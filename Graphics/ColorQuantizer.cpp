/*
 * Sorts the pixels of an image as entries and divides that one array into runs, from which palette
 * and indexes are both read. quantize() has to come first: it fills entries_ and boxes_, which
 * getPalette() and getIndexes() only read. Both number the boxes by their place in boxes_, so an
 * index fits its palette entry. Cutting reorders the entries, so each carries the number of its
 * pixel.
 */
#include "Graphics/ColorQuantizer.h"

#include <algorithm>
#include <span>

void ColorQuantizer::quantize(uint32_t colorCount) {
    const uint32_t boxCount = std::min(colorCount, maximumColorCount);
    takePixels();
    // Relies on the order by colour from takePixels(). When it fails, it leaves some boxes behind,
    // which the next assignment replaces.
    if (takeColorsAsBoxes(boxCount))
        return;
    boxes_ = {{0, entries_.size()}};
    // There are more colours than boxCount here, so while boxes are too few, one of them still
    // holds two colours and the loop ends. With a count of 0 the one box stays.
    while (boxes_.size() < boxCount) {
        const Box box = boxes_.front();
        boxes_.pop_front();
        const uint64_t middle = cut(box);
        if (middle)
            boxes_.push_back({box.begin, middle});
        // A box of one colour goes to the back uncut, so that the others get their turn.
        boxes_.push_back({middle ? middle : box.begin, box.end});
    }
}

void ColorQuantizer::takePixels() {
    entries_.clear();
    entries_.reserve(uint64_t{image_->width()} * image_->height());
    uint32_t number = 0;
    for (uint32_t y = 0; y < image_->height(); ++y) {
        const uint8_t* next = image_->row(y);
        for (uint32_t x = 0; x < image_->width(); ++x) {
            uint32_t color = 0;
            for (uint32_t channel = 0; channel < image_->bytesPerPixel(); ++channel)
                color |= uint32_t{*next++} << 8 * channel;
            entries_.push_back({color, number++});
        }
    }
    std::ranges::sort(entries_, {}, &Entry::color);
}

bool ColorQuantizer::takeColorsAsBoxes(uint32_t maximumCount) {
    boxes_.clear();
    for (uint64_t begin = 0, end = 0; begin < entries_.size(); begin = end) {
        if (boxes_.size() == maximumCount)
            return false;
        while (end < entries_.size() && entries_[end].color == entries_[begin].color)
            ++end;
        boxes_.push_back({begin, end});
    }
    return true;
}

uint64_t ColorQuantizer::cut(const Box& box) {
    const std::span<Entry> entries(entries_.data() + box.begin, box.end - box.begin);
    std::array<int, 4> spreads;
    for (unsigned channel = 0; channel < spreads.size(); ++channel) {
        const auto [least, greatest] = std::ranges::minmax(
            entries, {}, [channel](const Entry& entry) { return entry.channel(channel); });
        spreads[channel] = greatest.channel(channel) - least.channel(channel);
    }
    const auto widest = std::ranges::max_element(spreads); // the first of equal ones
    if (*widest == 0)
        return 0;
    const auto value = [channel = static_cast<unsigned>(widest - spreads.begin())](const Entry& entry) {
        return entry.channel(channel);
    };
    std::ranges::sort(entries, {}, value);
    const uint8_t median = value(entries_[(box.begin + box.end) / 2]);
    // Equal values stay together in the second half. If the median is also the least value, that
    // would leave the first half empty, so the cut moves behind the equal ones: 3 3 3 3 9 is cut
    // before the 9.
    auto middle = std::ranges::lower_bound(entries, median, {}, value);
    if (middle == entries.begin())
        middle = std::ranges::upper_bound(entries, median, {}, value);
    return box.begin + static_cast<uint64_t>(middle - entries.begin());
}

std::vector<ColorQuantizer::Color> ColorQuantizer::getPalette() const {
    std::vector<Color> palette;
    for (const Box& box : boxes_) {
        std::array<uint64_t, 4> sums{};
        for (uint64_t i = box.begin; i < box.end; ++i)
            for (unsigned channel = 0; channel < sums.size(); ++channel)
                sums[channel] += entries_[i].channel(channel);
        const uint64_t count = box.end - box.begin;
        Color& mean = palette.emplace_back();
        // No box is empty, so count isn't 0. Adding half of it rounds to the nearest: 10 and 21
        // give (31 + 1) / 2 = 16.
        std::ranges::transform(sums, mean.begin(),
                               [&](uint64_t sum) { return static_cast<uint8_t>((sum + count / 2) / count); });
    }
    return palette;
}

std::vector<uint8_t> ColorQuantizer::getIndexes() const {
    std::vector<uint8_t> indexes(entries_.size());
    for (uint64_t number = 0; number < boxes_.size(); ++number)
        for (uint64_t i = boxes_[number].begin; i < boxes_[number].end; ++i)
            indexes[entries_[i].pixel] = static_cast<uint8_t>(number);
    return indexes;
}
