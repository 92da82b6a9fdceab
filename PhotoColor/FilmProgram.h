#pragma once

#include "Film/FilmPipes.h"
#include "Platform/ChildProcess.h"

#include <mutex>
#include <string>
#include <vector>

// The wish to end a film's correction, for the thread that does the work and for those that want it to end.
class FilmCancellation {
public:
    // Ends the film programs that run for the correction, and doesn't wait for them.
    void cancel();
    bool isCancelled() const;

private:
    friend class FilmProgram;

    mutable std::mutex mutex_; // guards everything below
    bool isCancelled_ = false;
    std::vector<Platform::ChildProcess*> running_;
};

// A run of halcyra-film, which lies beside the library (Film/FilmPipes.h). What it reports goes to the log.
// When it doesn't start, or has ended or been cancelled, nothing can be read or written.
class FilmProgram {
public:
    FilmProgram(FilmCancellation& cancellation, const std::vector<std::string>& arguments);
    ~FilmProgram(); // ends the program
    FilmProgram(const FilmProgram&) = delete;
    FilmProgram& operator=(const FilmProgram&) = delete;

    // False when less is there.
    bool read(void* bytes, size_t count) { return process_ && process_->read(bytes, count) == count; }
    bool write(const void* bytes, size_t count) { return process_ && process_->write(bytes, count); }

    template <class Record>
    bool read(Record& record) {
        return read(&record, sizeof record);
    }
    template <class Record>
    bool write(const Record& record) {
        return write(&record, sizeof record);
    }

private:
    FilmCancellation& cancellation_;
    const std::unique_ptr<Platform::ChildProcess> process_;
};
