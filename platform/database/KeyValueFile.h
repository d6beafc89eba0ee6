#pragma once

#include <functional>

#include "platform/values/Files.h"

struct cdb;

// A file of records that is written once, in full, and then read by key. A key may have several values.
// It is a constant database, which `cdb -d` shows.
namespace keyValueFile {

struct Record {
    Bytes key, value;
    bool operator==(const Record&) const = default;
};

// Writes beside the file, syncs and renames: after a crash there is the old content or the new. One writer at a time.
Result<void> write(const Path& file, std::span<const Record> records);

// Goes on reading the file that it opened, also after that was replaced. Use it on one queue.
class Reader {
public:
    // Gets each record in file order, and answers whether to go on.
    using Visitor = std::function<Result<bool>(ByteView key, ByteView value)>;

    Reader() = default;                            // closed: every read fails
    static Reader ofNothing();                     // finds nothing, and needs no file
    static Result<Reader> open(const Path& file);  // fails for a file that is cut off or otherwise malformed

    Result<bool> contains(ByteView key);
    Result<void> walkValues(ByteView key, const Visitor& visit);
    Result<void> walkAll(const Visitor& visit);

private:
    static void close(cdb* database);
    Result<void> walk(const std::function<int()>& next, const Visitor& visit);

    std::unique_ptr<cdb, void (*)(cdb*)> database_{nullptr, close};
    bool isOfNothing_ = false;
};

}  // namespace keyValueFile
