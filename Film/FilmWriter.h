#pragma once

#include "Film/FilmPipes.h"
#include "Film/FilmSource.h"

#include <map>
#include <string>

// Writes a film of new frames, with the sound of the film that they were made from, and with its orientation
// if the container can tell it.
class FilmWriter {
public:
    struct Wishes {
        const char* output;
        const char* name; // tells the container
        int width, height;
        AVRational rate;
        bool isHEVC;
        int64_t bitRate;
    };

    // Whether players turn the pictures of a film with this file name as it tells them.
    static bool tellsOrientation(const char* name);

    explicit FilmWriter(const char* film) : source_(film) {}

    // To be called once, before anything else.
    Film::FilmAnswer open(const Wishes& wishes);

    // An NV12 frame to be filled, and then to be added with its time and duration in ns.
    AVFrame& frame() const { return *frame_; }
    Film::Result add(int64_t time, int64_t duration);

    Film::Result finish(); // `done` when the file is whole

private:
    Film::FilmAnswer openEncoder(const Wishes& wishes);
    bool openOutput(const Wishes& wishes, const AVStream* sound);
    bool encode(const AVFrame* frame);
    Film::Result copySound(int64_t until);

    struct OutputCloser {
        void operator()(AVFormatContext* format) const {
            avio_closep(&format->pb);
            avformat_free_context(format);
        }
    };

    FilmSource source_;
    const AVOutputFormat* container_ = nullptr;
    CodecHolder encoder_;
    std::unique_ptr<AVFormatContext, OutputCloser> output_;
    AVStream* video_ = nullptr;
    AVStream* sound_ = nullptr; // null when there is none, or the container can't hold it

    const FrameHolder frame_{av_frame_alloc()};
    const FrameHolder planarFrame_{av_frame_alloc()}; // for an encoder that doesn't take NV12
    const PacketHolder packet_{av_packet_alloc()};
    const PacketHolder soundPacket_{av_packet_alloc()}; // the next one, when it has data
    std::map<int64_t, int64_t> durations_;              // of frames that are being encoded, by their times
    int64_t lastTime_ = INT64_MIN;
};
