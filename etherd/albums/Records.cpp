#include "etherd/albums/Records.h"

#include "platform/crypto/Digest.h"
#include "platform/values/Text.h"

namespace etherd::albums {

namespace {

constexpr sql::Step albumsSteps[] = {
    {R"(
    CREATE TABLE service (epoch TEXT NOT NULL);
    CREATE TABLE record (GUID TEXT PRIMARY KEY, container TEXT, author TEXT, holder TEXT, token BLOB, deleted INTEGER,
                         object BLOB, kind INTEGER, collection TEXT, added INTEGER);
    CREATE INDEX contents ON record (container, kind, deleted);
    CREATE INDEX additions ON record (container, added);
    CREATE INDEX comments ON record (collection) WHERE collection != '';
    CREATE INDEX tokens ON record (token) WHERE length(token) > 0;
    CREATE TABLE change (number INTEGER PRIMARY KEY AUTOINCREMENT, party TEXT, realm INTEGER, GUID TEXT, UNIQUE (party, GUID));
    CREATE INDEX changes ON change (party, realm, number);
    CREATE TABLE spam (reporter TEXT, album TEXT, PRIMARY KEY (reporter, album)))"},
    {"CREATE TABLE deed (author TEXT, GUID TEXT, PRIMARY KEY (author, GUID)) WITHOUT ROWID",
     "SELECT 1 FROM sqlite_master WHERE name = 'deed'"},
    {"CREATE INDEX holders ON record (holder, author) WHERE holder != ''"},
    // An account was its name, a line's end, and the identifier that its server had given it. Now it is the name.
    {R"(
    UPDATE service SET epoch = epoch || '+';
    UPDATE record SET author = substr(author, 1, instr(author, char(10)) - 1) WHERE instr(author, char(10));
    UPDATE record SET holder = substr(holder, 1, instr(holder, char(10)) - 1) WHERE instr(holder, char(10));
    UPDATE record SET container = substr(container, 1, instr(container, char(10)) - 1) WHERE instr(container, char(10));
    UPDATE OR REPLACE change SET party = substr(party, 1, instr(party, char(10)) - 1) WHERE instr(party, char(10));
    UPDATE OR REPLACE deed SET author = substr(author, 1, instr(author, char(10)) - 1) WHERE instr(author, char(10));
    UPDATE OR REPLACE spam SET reporter = substr(reporter, 1, instr(reporter, char(10)) - 1)
     WHERE instr(reporter, char(10)))"}};

std::optional<Record> firstRecord(std::vector<Record> records) {
    return records.empty() ? std::nullopt : std::optional(std::move(records.front()));
}

}  // namespace

Asker::Asker(const ether::DeviceInfo& info) : device(info), account("account " + info.account), parties{account} {
    for (const std::string& address : info.addresses) parties.insert(partyOfAddress(ether::plainAddress(address)));
}

Result<Records> Records::open(const ether::Storage& storage, std::string epoch) {
    sql::Database database = TRY(storage.open("albums", albumsSteps));
    if (!TRY(database.findsRow("SELECT epoch FROM service", {}, [&](const auto& row) { epoch = row.text(0); })))
        TRY(database.run("INSERT INTO service VALUES (?)", {epoch}));
    return Records(std::move(database), std::move(epoch));
}

std::string Records::epochFor(const Asker& asker) const {
    return epoch_ + " " + toHex(sha256(join(asker.device.addresses, "\n")));
}

Result<void> Records::renewIfBehind(const glimvar::Position& read, const std::string& newEpoch) {
    if (!read.epoch.starts_with(epoch_) || wasRenewed_ || read.change <= 0) return {};
    if (TRY(database_.findsRow("SELECT 1 FROM change WHERE number >= ?", {read.change}))) return {};
    TRY(database_.run("UPDATE service SET epoch = ?", {newEpoch}));
    epoch_ = newEpoch;
    wasRenewed_ = true;
    return {};
}

Result<std::vector<Record>> Records::where(const std::string& condition, const Array& arguments) {
    std::vector<Record> found;
    TRY(database_.run("SELECT object, container, author, holder, token, deleted FROM record WHERE " + condition,
                      arguments, [&](const sql::Statement& row) -> Result<bool> {
                          found.push_back({glimvar::unpack<Item>(row.bytes(0)), row.text(1), row.text(2), row.text(3),
                                           row.bytes(4), row.integer(5) != 0});
                          return true;
                      }));
    return found;
}

Result<std::size_t> Records::countWhere(const std::string& condition, const Array& arguments) {
    std::size_t count = 0;
    TRY(database_.findsRow("SELECT count(*) FROM record WHERE " + condition, arguments,
                           [&](const auto& row) { count = row.integer(0); }));
    return count;
}

Result<std::optional<Record>> Records::find(const std::string& GUID) {
    return firstRecord(TRY(where("GUID = ?", {GUID})));
}

Result<std::optional<Record>> Records::findByToken(const Bytes& digest) {
    return firstRecord(TRY(where("length(token) > 0 AND token = ? AND deleted = 0", {digest})));
}

Result<std::vector<Record>> Records::living(const std::string& container, Kind kind) {
    return where("container = ? AND kind = ? AND deleted = 0", {container, static_cast<int>(kind)});
}

Result<std::size_t> Records::count(const std::string& container, Kind kind) {
    return countWhere("container = ? AND kind = ? AND deleted = 0", {container, static_cast<int>(kind)});
}

Result<std::size_t> Records::countCommentsOn(const std::string& collectionGUID) {
    return countWhere("collection != '' AND collection = ? AND deleted = 0", {collectionGUID});
}

// Whoever accepts one holds it as an account, and no longer as an address.
Result<std::size_t> Records::countOpenInvitations(const Party& author, const Party& invited) {
    return countWhere("holder != '' AND holder = ? AND author = ? AND deleted = 0", {invited, author});
}

// Not what a clock has dated that ran ahead, or it would count until then.
Result<std::size_t> Records::countAddedOnTheDayBefore(const std::string& container, Date now) {
    return countWhere("container = ? AND added > ? AND added <= ?",
                      {container, static_cast<std::int64_t>(now.since1970 - Date::secondsPerDay),
                       static_cast<std::int64_t>(now.since1970)});
}

Result<void> Records::put(const Record& record) {
    const Item& object = record.object;
    const Item remains{.kind = object.kind, .GUID = object.GUID};
    return database_.run(
        "REPLACE INTO record VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)",
        {object.GUID, record.container, record.author, record.holder, record.tokenDigest, record.isDeleted,
         glimvar::pack(record.isDeleted ? remains : object), static_cast<int>(object.kind), object.assetCollectionGUID,
         static_cast<std::int64_t>(object.date.since1970)});
}

// In one statement for each, however many they are: everybody waits meanwhile.
Result<void> Records::deleteCommentsIn(const std::string& albumOrCollectionGUID) {
    for (const char* place : {"container = ?", "collection != '' AND collection = ?"})
        TRY(database_.run(
            std::string("UPDATE record SET deleted = 1, object = ? WHERE deleted = 0 AND kind = ? AND ") + place,
            {glimvar::pack(Item{.kind = Kind::comment}), static_cast<int>(Kind::comment), albumOrCollectionGUID}));
    return {};
}

Result<void> Records::recordSpam(const Party& reporter, const std::string& albumGUID) {
    return database_.run("REPLACE INTO spam VALUES (?, ?)", {reporter, albumGUID});
}

Result<bool> Records::recordDeed(const Party& author, const std::string& GUID) {
    if (TRY(database_.findsRow("SELECT 1 FROM deed WHERE author = ? AND GUID = ?", {author, GUID}))) return false;
    TRY(database_.run("INSERT INTO deed VALUES (?, ?)", {author, GUID}));
    return true;
}

Result<void> Records::announce(const Party& party, glimvar::Realm realm, const std::string& GUID) {
    return database_.run("REPLACE INTO change (party, realm, GUID) VALUES (?, ?, ?)",
                         {party, static_cast<int>(realm), GUID});
}

// The deleted ones too: a device may have them from an earlier membership.
Result<void> Records::announceWholeAlbum(const Party& party, const std::string& albumGUID) {
    return database_.run(
        "REPLACE INTO change (party, realm, GUID) SELECT ?, ?, GUID FROM record WHERE container = ? ORDER BY kind, "
        "added",
        {party, static_cast<int>(glimvar::Realm::albums), albumGUID});
}

Result<std::map<std::int64_t, std::string>> Records::changesSince(const Asker& asker, glimvar::Realm realm,
                                                                  std::int64_t change, std::size_t countMax) {
    std::map<std::int64_t, std::string> changes;
    for (const Party& party : asker.parties)
        TRY(database_.run(
            "SELECT number, GUID FROM change WHERE party = ? AND realm = ? AND number > ? ORDER BY number LIMIT ?",
            {party, static_cast<int>(realm), change, static_cast<std::int64_t>(countMax)},
            [&](const sql::Statement& row) -> Result<bool> {
                changes[row.integer(0)] = row.text(1);
                return true;
            }));
    while (changes.size() > countMax) changes.erase(std::prev(changes.end()));
    return changes;
}

}  // namespace etherd::albums
