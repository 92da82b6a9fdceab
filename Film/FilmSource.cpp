/*
 * Opens a film with FFmpeg, finds its first stream of a kind and converts its start and duration
 * to the caller's time base. The other methods use format_ without a test, so isOpen has to be
 * asked before them.
 */
#include "Film/FilmSource.h"

#include <string>

FilmSource::FilmSource(const char* path) {
    AVDictionary* options = nullptr;
    av_dict_set(&options, "protocol_whitelist", "file", 0);
    av_dict_set(&options, "format_whitelist", "mov,matroska,avi,mpegts,mpeg,asf,flv", 0);
    AVFormatContext* format = nullptr;
    // The prefix keeps a path with a colon in it from being taken for another protocol.
    const int result = avformat_open_input(&format, ("file:" + std::string(path)).c_str(), nullptr, &options);
    av_dict_free(&options);
    format_.reset(result < 0 ? nullptr : format);
    // A file whose streams can't be made out is closed again and counts as not open.
    if (format_ && avformat_find_stream_info(format, nullptr) < 0)
        format_.reset();
}

AVStream* FilmSource::firstStream(AVMediaType type) const {
    for (unsigned index = 0; index < format_->nb_streams; ++index) {
        AVStream* const stream = format_->streams[index];
        if (stream->codecpar->codec_type == type && !(stream->disposition & AV_DISPOSITION_ATTACHED_PIC))
            return stream;
    }
    return nullptr;
}

void FilmSource::readOnly(const AVStream* stream) {
    for (unsigned index = 0; index < format_->nb_streams; ++index)
        if (format_->streams[index] != stream)
            format_->streams[index]->discard = AVDISCARD_ALL;
}

int64_t FilmSource::start(AVRational timeBase) const {
    // The library counts in microseconds: a start of 1400000 becomes 126000 in a time base of
    // 1/90000.
    return format_->start_time == AV_NOPTS_VALUE
               ? 0
               : av_rescale_q(format_->start_time, av_get_time_base_q(), timeBase);
}

int64_t FilmSource::duration(AVRational timeBase) const {
    return format_->duration > 0 ? av_rescale_q(format_->duration, av_get_time_base_q(), timeBase) : 0;
}
