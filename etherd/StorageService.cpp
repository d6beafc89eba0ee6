/*
 * Takes files from devices in pieces, stores them in a folder with a database row for each, and
 * hands them out again in pieces. received() passes a frame to serve(), which carries on the
 * caller's entry in passing_ or begins an upload, a fetch or a removal; an error ends the transfer
 * with a Done. An entry with a digest is an upload, one without is a fetch. An upload gets its row
 * last, so a file without a row is unfinished.
 */
#include "etherd/StorageService.h"

#include <fcntl.h>

#include <algorithm>

#include "etherd/EtherdLog.h"
#include "etherd/MessageService.h"
#include "platform/queues/FreeSpace.h"

namespace etherd {

using chunkvault::Receipt;

namespace {

constexpr sql::Step storageSteps[] = {{R"(
    CREATE TABLE file (url TEXT PRIMARY KEY, owner TEXT NOT NULL, signature BLOB NOT NULL, size INTEGER NOT NULL,
                       keep INTEGER NOT NULL, firstFetched INTEGER) WITHOUT ROWID;
    CREATE INDEX expiring ON file (firstFetched) WHERE keep = 0)"},
                                      {"CREATE TABLE clock (time INTEGER NOT NULL); INSERT INTO clock VALUES (0)"},
                                      {R"(
    -- Both in seconds. Only one that has been fetched can be unneeded.
    ALTER TABLE file ADD COLUMN age INTEGER NOT NULL DEFAULT 0;
    ALTER TABLE file RENAME COLUMN firstFetched TO unneeded;
    UPDATE file SET unneeded = 0 WHERE unneeded IS NOT NULL)"}};

constexpr std::string_view storageScheme = "chunkvault://";
constexpr std::int64_t day = 86400, month = 30 * day, year = 365 * day;  // in seconds

}  // namespace

Result<std::unique_ptr<Service>> StorageService::open(Neighbourhood& neighbourhood) {
    auto service =
        std::make_unique<StorageService>(neighbourhood, TRY(neighbourhood.storage.open("files", storageSteps)));
    TRY(service->removeStrays());
    return service;
}

StorageService::StorageService(Neighbourhood& neighbourhood, sql::Database database)
    : neighbourhood_(neighbourhood), database_(std::move(database)) {}

// Only for a URL of our own making.
Path StorageService::fileOf(const std::string& url) const { return folder_ / url.substr(storageScheme.size()); }

// Runs from open(), before a transfer can have begun; later it would also delete the files of
// uploads under way, which have no row yet.
Result<void> StorageService::removeStrays() {
    TRY(makeFolders(folder_));
    std::error_code problem;
    for (const Path& file : std::filesystem::directory_iterator(folder_, problem))
        if (!TRY(database_.findsRow("SELECT 1 FROM file WHERE url = ?",
                                    {std::string(storageScheme) + file.filename().native()})))
            unlink(file.c_str());
    return {};
}

// Once a day. More than a month, or less than nothing, may be a clock's that was set, and does not count.
Result<void> StorageService::sweep() {
    std::int64_t last = 0;
    TRY(database_.findsRow("SELECT time FROM clock", {}, [&](const auto& row) { last = row.integer(0); }));
    // The clock starts at 0, so the first sweep finds decades passed, sets the clock and ages
    // nothing. If 90000 seconds have passed, more than the 86400 of a day, ages grow by 90000.
    const std::int64_t passed = now() - last;
    if (passed >= 0 && passed < day) return {};
    const MessageService* messages = neighbourhood_.service<MessageService>();
    // Returns before the clock is set, so that the time passed still counts at a later sweep.
    if (!messages) return {};
    TRY(database_.run("UPDATE clock SET time = ?", {now()}));
    if (passed < 0 || passed > month) return {};

    // NULL stays NULL when added to, so a file whose unneeded has not begun goes by its age alone.
    TRY(database_.run("UPDATE file SET age = age + ?1, unneeded = unneeded + ?1", {passed}));
    for (const DeviceID& sender : messages->sendersOfWaiting())
        TRY(database_.run("UPDATE file SET unneeded = 0 WHERE owner = ? AND unneeded > 0", {sender}));
    // Collected first, since remove() deletes from the table that the query reads.
    std::vector<std::string> expired;
    TRY(database_.run("SELECT url FROM file WHERE keep = 0 AND (unneeded > ? OR age > ?)", {month, year},
                      [&](const sql::Statement& row) -> Result<bool> {
                          expired.push_back(row.text(0));
                          return true;
                      }));
    for (const std::string& url : expired) TRY(remove(url));
    return {};
}

// All four fields must match the row; a wrong owner, size or signature gets the same answer as a
// missing file.
Result<void> StorageService::check(const Receipt& receipt) {
    if (TRY(database_.findsRow(
            "SELECT 1 FROM file WHERE url = ? AND owner = ? AND signature = ? AND size = ?",
            {receipt.url, receipt.owner, receipt.signature, static_cast<std::int64_t>(receipt.size)})))
        return {};
    return posixError(posix::noSuchFile);
}

Result<void> StorageService::keep(const Receipt& receipt) {
    TRY(check(receipt));
    return database_.run("UPDATE file SET keep = 1 WHERE url = ?", {receipt.url});
}

void StorageService::discard(const Receipt& receipt) {
    if (database_.findsRow("SELECT 1 FROM file WHERE url = ? AND owner = ? AND keep = 0", {receipt.url, receipt.owner})
            .valueOr(false))
        (void)remove(receipt.url);
}

Result<void> StorageService::remove(const std::string& url) {
    if (!TRY(database_.findsRow("SELECT 1 FROM file WHERE url = ?", {url}))) return {};
    // The row goes first: if the process dies in between, removeStrays() deletes the file at the
    // next start, whereas a row without its file would make fetches fail. A fetch under way can
    // still read through its open descriptor.
    TRY(database_.run("DELETE FROM file WHERE url = ?", {url}));
    unlink(fileOf(url).c_str());
    return {};
}

void StorageService::received(Caller& caller, const Frame& frame) {
    const Error error = serve(caller, frame).error();
    if (!error) return;
    etherdLog.info("A transfer has failed: %{public}@", error);
    end(caller, error.domain == posix::domain ? error.code : std::int64_t{posix::inputOutput});
}

Result<void> StorageService::serve(Caller& caller, const Frame& frame) {
    using namespace ether::storage;
    if (const auto found = passing_.find(caller.number); found != passing_.end()) {
        Passing& passing = found->second;
        if (const auto piece = frame.as<Piece>(); piece && passing.digest) return take(passing, piece->data);
        if (!frame.as<Taken>() || passing.digest || passing.unanswered-- == 0) return posixError(posix::protocolError);
        return sendPieces(passing);
    }
    // Without this, a late frame of a transfer that ended because its device went offline would be
    // answered with a second Done.
    if (frame.number == Piece::number || frame.number == Taken::number) return {};  // of one that has ended

    if (!neighbourhood_.layout.isOnline(caller.device, id)) return posixError(posix::networkDown);
    const auto isItsOwn = [&](const auto& entry) { return entry.second.caller->device == caller.device; };
    if (std::ranges::count_if(passing_, isItsOwn) >= std::ptrdiff_t{transfersMax}) return posixError(posix::busy);
    if (const auto upload = frame.as<Upload>()) return beginUpload(caller, *upload);
    if (const auto fetch = frame.as<Fetch>()) return beginFetch(caller, *fetch);
    if (const auto removal = frame.as<Remove>()) {
        TRY(check(*removal));
        // check() has shown that the receipt names the owner in the row, so the receipt can stand
        // for the row here.
        if (removal->owner != caller.device) return posixError(posix::notPermitted);
        TRY(remove(removal->url));
        end(caller, 0);
    }
    return {};
}

Result<void> StorageService::beginUpload(Caller& caller, const ether::storage::Upload& upload) {
    if (upload.size > fileSizeMax) return posixError(posix::fileTooLarge);
    TRY(sweep());
    // What uploads under way have yet to write is taken off: with 10 GB free and an upload of 6 GB
    // that has moved 2, 6 GB are left. If the space cannot be read, it sets no limit. room can
    // fall below 0, hence the comparison across signs.
    std::int64_t room = spaceAboveReserve(folder_).valueOr(INT64_MAX);
    for (const auto& [number, passing] : passing_)
        if (passing.digest) room -= static_cast<std::int64_t>(passing.receipt.size - passing.moved);
    if (std::cmp_greater(upload.size, room)) return posixError(posix::noSpace);
    const std::string url = std::string(storageScheme) + toHex(neighbourhood_.random.bytes(16));
    Descriptor file = TRY(openFile(fileOf(url), O_WRONLY | O_CREAT | O_EXCL));
    Passing& passing = passing_[caller.number] = {
        &caller, {url, caller.device, {}, upload.size}, std::move(file), Sha256(), upload.keep};
    // An upload of size 0 needs no piece and is complete here.
    return completeIfWhole(passing);
}

Result<void> StorageService::take(Passing& upload, const Bytes& piece) {
    // moved never exceeds size, so the subtraction cannot wrap: with 8 of 10 bytes moved, a piece
    // of 3 is refused.
    if (piece.size() > upload.receipt.size - upload.moved) return posixError(posix::protocolError);
    TRY(writeAll(upload.file.get(), piece));
    // Begun now, so that the last sync does not hold everybody up.
    sync_file_range(upload.file.get(), upload.moved, piece.size(), SYNC_FILE_RANGE_WRITE);
    upload.digest->add(piece);
    upload.moved += piece.size();
    upload.caller->send(ether::storage::Taken{});
    return completeIfWhole(upload);
}

Result<void> StorageService::completeIfWhole(Passing& upload) {
    Receipt& receipt = upload.receipt;
    if (upload.moved < receipt.size) return {};
    // File, folder, row, answer, in this order, so that no row names a file that is not yet
    // synced. If a step fails, the digest is still set, and left() deletes the file.
    if (fdatasync(upload.file.get())) return errnoError(errno);
    TRY(syncFolder(folder_));
    receipt.signature = upload.digest->finish();
    TRY(database_.run(
        "INSERT INTO file VALUES (?, ?, ?, ?, ?, NULL, 0)",
        {receipt.url, receipt.owner, receipt.signature, static_cast<std::int64_t>(receipt.size), upload.keep}));
    upload.caller->send(ether::storage::Stored{receipt});
    // Erased directly, since left() would delete the file. upload refers into this entry and must
    // not be used afterwards.
    passing_.erase(upload.caller->number);
    return {};
}

Result<void> StorageService::beginFetch(Caller& caller, const Receipt& receipt) {
    TRY(sweep());
    TRY(check(receipt));
    Descriptor file = TRY(openFile(fileOf(receipt.url), O_RDONLY));
    return sendPieces(passing_[caller.number] = {&caller, receipt, std::move(file)});
}

// Keeps up to unansweredPiecesMax pieces on their way, and is called again for each Taken. After
// the loop, unanswered is 0 only when everything is sent and answered, or the file is empty.
Result<void> StorageService::sendPieces(Passing& fetch) {
    using namespace ether::storage;
    for (; fetch.moved < fetch.receipt.size && fetch.unanswered < unansweredPiecesMax; ++fetch.unanswered) {
        const Piece piece = TRY(Piece::read(fetch.file.get(), fetch.moved, fetch.receipt.size));
        fetch.moved += piece.data.size();
        fetch.caller->send(piece);
    }
    if (fetch.unanswered > 0) return {};
    // Only a finished fetch by someone other than the owner's person starts the count, and a later
    // one does not restart it.
    if (!neighbourhood_.layout.areOwn(fetch.caller->device, fetch.receipt.owner))
        TRY(database_.run("UPDATE file SET unneeded = 0 WHERE url = ? AND unneeded IS NULL", {fetch.receipt.url}));
    end(*fetch.caller, 0);
    return {};
}

void StorageService::end(Caller& caller, int code) {
    caller.send(ether::storage::Done{code});
    left(caller);
}

void StorageService::left(Caller& caller) {
    const auto gone = passing_.extract(caller.number);
    // The digest tells an unfinished upload, whose file goes, from a fetch, whose file must stay.
    if (gone && gone.mapped().digest) unlink(fileOf(gone.mapped().receipt.url).c_str());
}

void StorageService::layoutChanged() {
    // Steps on before end() erases the entry, which would invalidate the iterator.
    for (auto next = passing_.begin(); next != passing_.end();)
        if (Caller& caller = *(next++)->second.caller; !neighbourhood_.layout.isOnline(caller.device, id))
            end(caller, posix::networkDown);
}

}  // namespace etherd
