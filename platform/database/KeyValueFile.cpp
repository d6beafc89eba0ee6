/*
 * Writes records into a constant database with the cdb library and reads them back. write() fills
 * a new file and puts it in place only if all went well. Reader::open() checks the layout and
 * walks through the records once, so that a malformed file fails there and not at some later
 * lookup. Lookups and full walks differ only in how they find the next record, and share walk()
 * for the rest.
 */
#include "platform/database/KeyValueFile.h"

#include <cdb.h>
#include <fcntl.h>

#include "platform/values/NewFile.h"

namespace keyValueFile {
namespace {

// The file begins with the positions and lengths of its hash tables, which follow the records.
constexpr unsigned tableCount = 256, numberSize = 4, slotSize = 8, headerSize = tableCount * slotSize;

Error notOpen() { return posixError(posix::badDescriptor, "the key-value file is not open"); }

// The library opens a file that is cut off, and only fails at the lookups that reach beyond its end.
bool tablesFill(const cdb& database, std::uint64_t fileSize) {
    const auto* header = static_cast<const std::uint8_t*>(cdb_get(&database, headerSize, 0));
    if (!header) return false;
    // The first table begins where the records end, each further one where the last ended, and the
    // final one must end with the file. Without records all 256 tables have length 0 and position
    // 2048, which is also the file's size. The sum has 64 bits, since 32 could overflow with a
    // damaged header.
    std::uint64_t position = cdb_unpack(header);
    if (position < headerSize) return false;
    for (const std::uint8_t* table = header; table < header + headerSize; table += slotSize) {
        if (cdb_unpack(table) != position) return false;
        position += std::uint64_t{cdb_unpack(table + numberSize)} * slotSize;
    }
    return position == fileSize;
}

}  // namespace

Result<void> write(const Path& file, std::span<const Record> records) {
    NewFile written = TRY(NewFile::create(file));
    const Descriptor descriptor = TRY(written.descriptor());
    cdb_make maker{};
    cdb_make_start(&maker, descriptor.get());
    // Keeps the first errno. After a failure the remaining records are skipped, but the maker
    // still has to be finished.
    int failure = 0;
    for (const auto& [key, value] : records)
        if (failure == 0 && cdb_make_add(&maker, key.data(), key.size(), value.data(), value.size()) < 0)
            failure = errno;
    if (cdb_make_finish(&maker) < 0 && failure == 0) failure = errno;  // also frees the maker
    return failure == 0 ? written.putInPlace() : errnoError(failure, file.native());
}

Result<Reader> Reader::open(const Path& file) {
    Descriptor descriptor = TRY(openFile(file, O_RDONLY));
    const off_t size = lseek(descriptor.get(), 0, SEEK_END);
    auto database = std::make_unique<cdb>();
    if (cdb_init(database.get(), descriptor.get()) < 0) return errnoError(errno, file.native());
    // From here on Reader::close() closes the descriptor, which it gets back from the cdb; until
    // now a failure closed it here.
    descriptor.release();

    Reader reader;
    reader.database_.reset(database.release());
    if (!tablesFill(*reader.database_, size)) return errnoError(EPROTO, file.native());
    // The tables say nothing about the lengths inside the records; stepping over each of them
    // does. This costs one pass over the file at each opening.
    TRY(reader.walkAll([](ByteView, ByteView) { return true; }));
    return reader;
}

Reader Reader::ofNothing() {
    Reader reader;
    reader.isOfNothing_ = true;
    return reader;
}

void Reader::close(cdb* database) {
    // The number must be read before the cdb is freed. Declared first, the descriptor is closed
    // last.
    const Descriptor descriptor(cdb_fileno(database));
    cdb_free(database);
    delete database;
}

Result<bool> Reader::contains(ByteView key) {
    bool found = false;
    TRY(walkValues(key, [&](ByteView, ByteView) {
        found = true;
        return false;
    }));
    return found;
}

Result<void> Reader::walkValues(ByteView key, const Visitor& visit) {
    // An empty Error counts as success, so a reader of nothing ends well without calling the
    // visitor.
    if (!database_) return isOfNothing_ ? Error() : notOpen();
    struct cdb_find search {};
    if (cdb_findinit(&search, database_.get(), key.data(), key.size()) < 0) return errnoError(errno);
    return walk([&] { return cdb_findnext(&search); }, visit);
}

Result<void> Reader::walkAll(const Visitor& visit) {
    if (!database_) return isOfNothing_ ? Error() : notOpen();
    unsigned position = 0;
    cdb_seqinit(&position, database_.get());
    return walk([&] { return cdb_seqnext(&position, database_.get()); }, visit);
}

Result<void> Reader::walk(const std::function<int()>& next, const Visitor& visit) {
    const cdb* database = database_.get();
    for (;;) {
        // Positive for a record, 0 at the end, negative for a failure. The library leaves the
        // place of the current record in the cdb, so key and value are taken before the visitor
        // runs.
        const int found = next();
        if (found < 0) return errnoError(errno);
        if (found == 0) return {};
        const ByteView key(static_cast<const std::uint8_t*>(cdb_getkey(database)), cdb_keylen(database));
        const ByteView value(static_cast<const std::uint8_t*>(cdb_getdata(database)), cdb_datalen(database));
        if (!TRY(visit(key, value))) return {};
    }
}

}  // namespace keyValueFile
