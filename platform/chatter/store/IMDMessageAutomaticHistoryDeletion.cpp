#include "platform/chatter/store/IMDMessageAutomaticHistoryDeletion.h"

#include <algorithm>
#include <set>

#include "platform/chatter/store/ProtectionMerge.h"
#include "platform/chatter/store/Schema.h"
#include "platform/chatterbase/FileAge.h"
#include "platform/chatterbase/Folders.h"
#include "platform/queues/Semaphore.h"

namespace {

constexpr int deletedAtOnceMax = 500, pagesFreedAtOnceMax = 2000, truncationTriesMax = 20;
constexpr std::int64_t nanosecondsPerDay = 86'400'000'000'000, keptDaysMax = INT64_MAX / nanosecondsPerDay;

constexpr Duration pauseMin = 30ms, pauseMax = 110ms;

// Then lets other writers in. One that waits for the lock naps the longer the longer it has waited, up to 100 ms.
Result<void> writeAndPause(Engine& engine, const StoreFile::Work& write) {
    const Instant began = engine.now();
    TRY(write());
    Semaphore().wait(std::clamp(engine.now() - began, pauseMin, pauseMax));
    return {};
}

// Rows name the device's folder as it was called then; it may have been moved since.
std::string pathBelowSMSFolder(const Path& file) {
    const std::string path = file.lexically_normal();
    const std::size_t start = path.rfind("/Store/SMS/");
    return start == path.npos ? path : path.substr(start);
}

// Follows no link.
std::vector<Path> filesUntouchedForADay(const Path& folder, Date now) {
    std::vector<Path> files;
    std::error_code problem;
    for (std::filesystem::recursive_directory_iterator
             entry(folder, std::filesystem::directory_options::skip_permission_denied, problem),
         end;
         !problem && entry != end; entry.increment(problem))
        if (std::error_code ignored; !is_directory(entry->symlink_status(ignored)) &&
                                     now.secondsSince(modificationDate(*entry).value_or(now)) > Date::secondsPerDay)
            files.push_back(*entry);
    return files;
}

}  // namespace

IMDMessageAutomaticHistoryDeletion::IMDMessageAutomaticHistoryDeletion(const Device& device)
    : device_(device), store_(device, StoreFile::pathOn(device)) {}

Result<void> IMDMessageAutomaticHistoryDeletion::deleteMessagesAndAttachmentsAfterDays(std::int64_t days) {
    const MessageTime now = nanoseconds(device_.engine.wallTime());
    const MessageTime limit = now - std::clamp<std::int64_t>(days, 1, keptDaysMax) * nanosecondsPerDay;
    // What comes late is not old at once: it counts from its arrival. An own message counts from when it was sent.
    const std::string date = "max(dateSent, iif(flags & 4, 0, dateDelivered))";
    // What was stored after a young one is young too: a clock that was behind may have dated it.
    const std::int64_t firstYoung = TRY(store_.file.integer(
        "SELECT rowID FROM message WHERE " + date + " BETWEEN ? AND ? ORDER BY rowID", {limit, now}));
    const std::string old = " FROM message WHERE dateSent > 0 AND " + date + " < ? AND NOT (" + schema::unsent +
                            ") AND rowID < " + std::to_string(firstYoung > 0 ? firstYoung : INT64_MAX) +
                            " AND rowID > ? ";
    for (std::int64_t row = 0;;) {
        // The search may be long, and holds no lock.
        std::int64_t first = 0, last = 0;
        TRY(store_.file.eachRow("SELECT min(rowID), max(rowID) FROM (SELECT rowID" + old + "ORDER BY rowID LIMIT ?)",
                                {limit, row, deletedAtOnceMax}, [&](const sql::Statement& found) {
                                    first = found.integer(0);
                                    last = found.integer(1);
                                }));
        if (last == 0) return {};
        const auto deleteThese = [&]() -> Result<void> {
            const auto guids = TRY(store_.file.texts("SELECT GUID" + old + "AND rowID <= ?", {limit, first - 1, last}));
            return store_.messages.deleteMessageGUIDs(guids).error();
        };
        TRY(writeAndPause(device_.engine, [&] { return store_.file.write(deleteThese); }));
        row = last;
    }
}

Result<void> IMDMessageAutomaticHistoryDeletion::cleanUpOrphanAttachments() {
    if (unprotectedDatabaseExists(device_)) return posixError(posix::busy, "the unprotected file may refer to any");
    const std::vector<Path> files = filesUntouchedForADay(smsFolder(device_), device_.engine.wallTime());

    std::set<std::string> referred;
    std::map<std::string, std::vector<std::string>> looseRows;  // by path
    TRY(store_.file.eachRow(
        "SELECT path, GUID, EXISTS (SELECT 1 FROM messageAttachment WHERE attachment = a.rowID) FROM attachment a", {},
        [&](const sql::Statement& row) {
            const std::string path = pathBelowSMSFolder(row.text(0));
            row.integer(2) ? void(referred.insert(path)) : looseRows[path].push_back(row.text(1));
        }));
    for (const Path& file : files) {
        const std::string path = pathBelowSMSFolder(file);
        if (referred.contains(path)) continue;
        if (looseRows.contains(path)) TRY(store_.attachments.deleteAttachmentsWithGUIDs(looseRows[path]));
        std::error_code ignored;
        remove(file, ignored);
        if (file.parent_path().parent_path() == store_.attachments.folder) remove(file.parent_path(), ignored);
    }
    return {};
}

Result<void> IMDMessageAutomaticHistoryDeletion::cleanDatabase() {
    StoreFile& file = store_.file;
    if (TRY(file.integer("PRAGMA auto_vacuum")) == 0) TRY(file.run("VACUUM"));  // a file that cannot do it in steps
    const std::string freeSome = "PRAGMA incremental_vacuum(" + std::to_string(pagesFreedAtOnceMax) + ")";
    for (std::int64_t free = TRY(file.integer("PRAGMA freelist_count")); free > 0; free -= pagesFreedAtOnceMax)
        TRY(writeAndPause(device_.engine, [&] { return file.run(freeSome); }));
    for (int tries = 0; tries < truncationTriesMax; ++tries, Semaphore().wait(pauseMin))
        if (file.truncateLog()) return {};
    return posixError(posix::busy, "the write-ahead log is in use");
}
