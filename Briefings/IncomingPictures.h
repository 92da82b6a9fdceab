#pragma once

#include "Core/Utility/BaseString.h"

#include <vector>

// Pictures from elsewhere on their way into a record's folder. They are decoded and encoded anew, which takes
// long, and wait in a temporary folder until the record is stored.
class IncomingPictures {
public:
    // A file must not fill hours with pictures: what goes beyond this many pixels is not taken.
    static constexpr uint64_t maximumPixels = 8'000'000'000;

    IncomingPictures() = default;
    IncomingPictures(const IncomingPictures&) = delete;
    IncomingPictures& operator=(const IncomingPictures&) = delete;
    ~IncomingPictures();

    // False when the file is no picture that can be taken. A picture that the folder already has stays as it
    // is there: a copy would be a little worse each time.
    bool add(const NN<BaseString>& name, const NN<BaseString>& source, const NN<BaseString>& folder,
             uint64_t* pixelsLeft = nullptr);
    // Replaces those of the same name.
    bool moveInto(const NN<BaseString>& folder);

private:
    PN<BaseString> folder_; // null until there is a picture
    std::vector<Owned<BaseString>> names_;
};

// Writes a picture anew, upright and as its new name says: ".png", ".jpg" or ".jpeg". False for what isn't a
// PNG or a JPEG, for more than 8192 pixels a side, and for what would be larger than 15 MiB.
bool importImage(const NN<BaseString>& source, const NN<BaseString>& destination);
