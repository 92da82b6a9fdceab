#pragma once

#include "Core/Utility/BaseBuffer.h"

// A file system for SQLite whose files are buffers in memory, read-only. SQLite hands it nothing but a name,
// which may come from anywhere; so a buffer has one only while it is offered:
//
//   const SQLRegisterReadBaseBufferVFS::OfferedBuffer offered(buffer);
//   const char* fileSystem = SQLRegisterReadBaseBufferVFS::name();
//   sqlite3_open_v2(offered.name()->bytes(), &connection, SQLITE_OPEN_READONLY, fileSystem);
//
// The open file keeps the buffer.
class SQLRegisterReadBaseBufferVFS {
public:
    static const char* name(); // registers the file system first

    class OfferedBuffer {
    public:
        explicit OfferedBuffer(const NN<BaseBuffer>& buffer);
        ~OfferedBuffer();
        OfferedBuffer(const OfferedBuffer&) = delete;
        OfferedBuffer& operator=(const OfferedBuffer&) = delete;

        const NN<BaseString>& name() const { return name_; }

    private:
        const NN<BaseString> name_;
    };
};
