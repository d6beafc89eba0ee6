/*
 * Stores changes of synced keychain items by account, sealed, in a table whose number rises with
 * every change taken. A device's Position holds the number up to which it has applied them, so
 * eachUnapplied() and hasUnapplied() look only above it. offer() decides by version whether a
 * change is taken. The epoch stands for this state of the table: renewIfIncomplete() replaces it
 * when items prove to be lost, so that earlier positions no longer match. Items are read through
 * each(), which unseals them.
 */
#include "etherd/SyncedItems.h"

#include <algorithm>
#include <cmath>

#include "etherd/EtherdLog.h"
#include "platform/queues/Random.h"
#include "platform/values/Binary.h"

namespace etherd {

using keychain::Change;
using keychain::Position;

namespace {

// AUTOINCREMENT keeps the number of a deleted row from being given again, when a position may
// already be past it. UNIQUE (account, key) lets the REPLACE in offer() remove the former change
// of an item.
constexpr sql::Step syncedItemsSteps[] = {
    {R"(
    CREATE TABLE items (number INTEGER PRIMARY KEY AUTOINCREMENT, account BLOB, key BLOB, sender TEXT, view TEXT,
                        deleted INTEGER, sealed BLOB, UNIQUE (account, key));
    CREATE INDEX items_in_order ON items (account, number);
    CREATE INDEX items_by_state ON items (account, deleted);
    CREATE TABLE positions (device TEXT PRIMARY KEY, position BLOB);
    CREATE TABLE epoch (epoch TEXT);
)"},
    {"ALTER TABLE positions ADD COLUMN told INTEGER DEFAULT 0"},
};

Bytes accountKeyOf(const Position& position) { return binary::encode(Array{position.account, position.accountID}); }

// offer() seals and each() unseals with this text, so both must derive the same one for an item.
// Hex has no spaces, so account and key cannot run together.
std::string sealingPlaceOf(const Position& position, const Bytes& key) {
    return "keychain " + toHex(accountKeyOf(position)) + " " + toHex(key);
}

bool isWithinBounds(const Change& change) {
    constexpr std::size_t keySize = 32, framingSizeMax = 64;
    return change.key.size() == keySize && std::isfinite(change.modified.since1970) &&
           change.origin.size() <= ether::deviceIDSizeMax && change.view.size() <= keychain::syncedItemSizeMax &&
           change.content.size() <= keychain::syncedItemSizeMax + framingSizeMax;
}

// Bytes that do not decode give a record made from an empty dictionary, not an error.
template <class Record>
Record storedRecord(ByteView bytes) {
    return recordFields::decode<Record>(
        binary::decode(bytes).value_or(Value()).to<Dictionary>().value_or(Dictionary()));
}

}  // namespace

SyncedItems::SyncedItems(ether::Storage& storage, sql::Database database, std::string epoch)
    : storage_(&storage), database_(std::move(database)), epoch_(std::move(epoch)) {}

Result<SyncedItems> SyncedItems::open(ether::Storage& storage, Random& random) {
    sql::Database database = TRY(storage.open("keychain", syncedItemsSteps));
    std::string epoch;
    if (!TRY(database.findsRow("SELECT epoch FROM epoch", {},
                               [&](const sql::Statement& row) { epoch = row.text(0); }))) {
        epoch = random.uuid().text();
        TRY(database.run("INSERT INTO epoch VALUES (?)", {epoch}));
    }
    SyncedItems items(storage, std::move(database), std::move(epoch));
    // One transaction, so that a failure halfway leaves the former accounts as they were.
    TRY(items.transaction([&] { return items.joinAccountServers(); }));
    return items;
}

// Earlier versions kept the items of one name apart by the identifiers that its account servers had given it.
Result<void> SyncedItems::joinAccountServers() {
    // Collected first, since join() writes to the table that this query reads.
    std::vector<Position> former;
    TRY(database_.run("SELECT DISTINCT account FROM items", {}, [&](const sql::Statement& row) {
        const std::vector<std::string> key = textsIn(binary::decode(row.bytes(0)).value_or(Value()));
        if (key.size() == 2 && !key[1].empty()) former.push_back({key[0], key[1]});
        return true;
    }));
    for (const Position& account : former) TRY(join(account));
    return {};
}

Result<void> SyncedItems::join(const Position& former) {
    std::vector<Stored> items;
    TRY(each(former, "number > ? ORDER BY number", 0, [&](Stored stored) {
        items.push_back(std::move(stored));
        return true;
    }));
    // One that finds the disk or the account full is tried again at the next start.
    bool foundRoom = true;
    // known and outdated count as joined, since the account then has this version or a later one.
    // After a refusal all former rows stay, and those already copied are known the next time.
    for (const Stored& item : items)
        foundRoom &= TRY(offer({former.account}, item.sender, item.change)) != Verdict::refused;
    return foundRoom ? database_.run("DELETE FROM items WHERE account = ?", {accountKeyOf(former)}) : Result<void>();
}

Result<void> SyncedItems::renewIfIncomplete(const ether::DeviceID& device, const Position& applied,
                                            const std::string& newEpoch) {
    // A device that has applied 55 but was told only up to 40 has seen changes that this table no
    // longer holds. A device without a row counts as told 0. wasRenewed_ limits this to one new
    // epoch per object, however many devices find the loss.
    if (applied.epoch != epoch_ || wasRenewed_) return {};
    const std::int64_t told = TRY(number("SELECT told FROM positions WHERE device = ?", {device}));
    if (!isDamaged_ && applied.applied <= told) return {};
    TRY(database_.run("UPDATE epoch SET epoch = ?", {newEpoch}));
    epoch_ = newEpoch;
    wasRenewed_ = true;
    return {};
}

Result<void> SyncedItems::transaction(const std::function<Result<void>()>& body) {
    return database_.transaction(sql::Database::Access::write, body);
}

Result<std::int64_t> SyncedItems::latest(const Position& position) {
    return number("SELECT max(number) FROM items WHERE account = ?", {accountKeyOf(position)});
}

Result<SyncedItems::Verdict> SyncedItems::offer(const Position& position, const ether::DeviceID& sender,
                                                const Change& change) {
    if (!isWithinBounds(change) || !storage_->hasRoomFor(change.content.size())) return Verdict::refused;
    // A damaged item is not found, so a change of any version replaces it.
    const std::optional<Stored> there = TRY(find(position, change.key));
    if (there && there->change.version() == change.version()) return Verdict::known;
    if (there && there->change.version() > change.version()) return Verdict::outdated;

    const Bytes account = accountKeyOf(position);
    // Only a change that adds a live item is held to the limit; in a full account, edits and
    // deletions still pass.
    if (!change.deleted && (!there || there->change.deleted)) {
        const std::size_t count =
            TRY(number("SELECT count(*) FROM items WHERE account = ? AND deleted = 0", {account}));
        if (count >= keychain::syncedItemsMax) return Verdict::refused;
    }
    const Bytes sealed =
        TRY(storage_->seal(binary::encode(recordFields::encode(change)), sealingPlaceOf(position, change.key)));
    // NULL gives the change a new number at the end: if item 12 changes while 57 is the highest
    // number so far, it becomes 58, and a device that has applied 57 still gets it.
    TRY(database_.run("REPLACE INTO items VALUES (NULL, ?, ?, ?, ?, ?, ?)",
                      {account, change.key, sender, change.view, change.deleted, sealed}));
    return Verdict::taken;
}

// Keeps the newest syncedItemsMax deletions. If that were 3, of the deletions 4, 7, 9, 12 and 15
// the rows 4 and 7 would go. LIMIT -1 sets no limit; SQLite takes OFFSET only together with LIMIT.
Result<void> SyncedItems::dropSurplusDeletions(const Position& position) {
    return database_.run(
        "DELETE FROM items WHERE number IN (SELECT number FROM items WHERE account = ? AND deleted = 1"
        " ORDER BY number DESC LIMIT -1 OFFSET ?)",
        {accountKeyOf(position), keychain::syncedItemsMax});
}

Result<void> SyncedItems::eachUnapplied(const Position& position, const std::function<bool(Stored)>& wantsMore) {
    return each(position, "number > ? ORDER BY number", position.applied, [&](Stored stored) {
        // For a view that is off this gives true without calling wantsMore, so the item is passed
        // over and the reading goes on.
        return std::ranges::count(position.viewsOff, stored.change.view) || wantsMore(std::move(stored));
    });
}

Result<std::optional<SyncedItems::Stored>> SyncedItems::find(const Position& position, const Bytes& key) {
    std::optional<Stored> found;
    TRY(each(position, "key = ?", key, [&](Stored stored) {
        found = std::move(stored);
        return false;
    }));
    return found;
}

Result<bool> SyncedItems::hasUnapplied(const Position& position, const ether::DeviceID& sender) {
    bool found = false;
    TRY(database_.run("SELECT view FROM items WHERE account = ? AND number > ? AND sender = ?",
                      {accountKeyOf(position), position.applied, sender}, [&](const sql::Statement& row) {
                          // The view has a column of its own, so nothing is unsealed here. The
                          // first row whose view is on ends the query, so a later row cannot undo
                          // the yes.
                          found = !std::ranges::count(position.viewsOff, row.text(0));
                          return !found;
                      }));
    return found;
}

Result<std::optional<Position>> SyncedItems::positionOf(const ether::DeviceID& device) {
    std::optional<Position> found;
    TRY(database_.findsRow("SELECT position FROM positions WHERE device = ?", {device},
                           [&](const sql::Statement& row) { found = storedRecord<Position>(row.bytes(0)); }));
    return found;
}

Result<void> SyncedItems::setPosition(const ether::DeviceID& device, const Position& position) {
    // Not a REPLACE, which would set told back to 0.
    return database_.run(
        "INSERT INTO positions (device, position) VALUES (?1, ?2) ON CONFLICT DO UPDATE SET position = ?2",
        {device, binary::encode(recordFields::encode(position))});
}

Result<void> SyncedItems::setTold(const ether::DeviceID& device, std::int64_t upTo) {
    // Only ever raises told. It changes nothing for a device without a row, so setPosition() has
    // to come first.
    return database_.run("UPDATE positions SET told = ?2 WHERE device = ?1 AND told < ?2", {device, upTo});
}

Result<void> SyncedItems::forget(const ether::DeviceID& device) {
    return database_.run("DELETE FROM positions WHERE device = ?", {device});
}

Result<void> SyncedItems::each(const Position& position, const std::string& condition, const Value& argument,
                               const std::function<bool(Stored)>& wantsMore) {
    // condition becomes part of the SQL text and needs exactly one parameter, to which argument is
    // bound.
    return database_.run("SELECT number, sender, key, sealed FROM items WHERE account = ? AND " + condition,
                         {accountKeyOf(position), argument}, [&](const sql::Statement& row) -> Result<bool> {
                             const auto change = storage_->unseal(row.bytes(3), sealingPlaceOf(position, row.bytes(2)));
                             if (change) return wantsMore({row.integer(0), row.text(1), storedRecord<Change>(*change)});
                             if (!isDamage(change.error())) return change.error();
                             // It counts as missing, and holds up no other.
                             etherdLog.error("An item of a keychain is damaged: %{public}@", change.error());
                             // Sets the flag that renewIfIncomplete() reads, and its value, true,
                             // asks for the next row.
                             return isDamaged_ = true;
                         });
}

// Gives 0 when there is no row, which renewIfIncomplete() relies on.
Result<std::int64_t> SyncedItems::number(const std::string& query, const Array& arguments) {
    std::int64_t found = 0;
    TRY(database_.findsRow(query, arguments, [&](const sql::Statement& row) { found = row.integer(0); }));
    return found;
}

}  // namespace etherd
