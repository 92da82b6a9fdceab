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
    // Replaces those of the same name. False also when a picture was lost on the way, such as on a full disk:
    // its record must not be stored without it.
    bool moveInto(const NN<BaseString>& folder);

private:
    PN<BaseString> folder_; // null until there is a picture
    std::vector<Owned<BaseString>> names_;
    bool isComplete_ = true;
};
