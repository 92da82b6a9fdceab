#pragma once

#include "Core/Utility/BaseString.h"
#include "Core/Utility/FunctionRef.h"

class BaseDate;

// Writes a zip archive. One thread at a time uses it.
class BaseZip final : public BaseObject {
public:
    enum class Existing : uint8_t { Replace, Append }; // what happens to an archive at the path

    // With a compression level from 0, which only stores, to 9. Without an archive that can be written, every
    // addition fails.
    explicit BaseZip(const NN<BaseString>& path, unsigned level = 6, Existing existing = Existing::Replace);
    ~BaseZip() override { close(); }

    // Adds a file under its own name, in a folder of the archive when one is given. False when it can't be
    // read or stored whole.
    bool addFileAtPath(const NN<BaseString>& path, const PN<BaseString>& folder = nullptr);
    // Adds an entry from memory, of less than 4 GiB and dated now, under its whole name in the archive:
    // "sites/1/site.json".
    bool addEntry(const NN<BaseString>& name, TextView contents);
    // The same, written piece by piece:
    //
    //   archive->addEntry("log.json"_S, [&](BaseZip::Write write) {
    //       return write("[") && writeDives(write) && write("]");
    //   });
    //
    // Once a piece can't be stored or the function answers false, so does this. The entry is then incomplete.
    using Write = FunctionRef<bool(TextView piece)>;
    bool addEntry(const NN<BaseString>& name, FunctionRef<bool(Write write)> writeContents);
    // Completes the archive, which is unreadable before. False when that fails, when anything could not be
    // written before, and when nothing is open.
    bool close();

    // BaseObject
    LiteralString getClass() const override { return "BaseZip"; }

private:
    // The length matters only from 4 GiB on: then the entry needs a wider record.
    bool storeEntry(const NN<BaseString>& name, const BaseDate& date, int64_t length,
                    FunctionRef<bool(Write write)> writeContents);

    const unsigned level_;
    bool hasFailed_ = false; // something could not be written, so the archive is damaged
    void* archive_;          // of minizip; null when it could not be opened and once it is closed
};
