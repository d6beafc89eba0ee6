/*
 * Keeps the keychain's items as rows of an SQLite database, one for each identity digest. Writing
 * encodes the attributes into a blob and repeats a few as columns; a search lets those columns
 * narrow the scan and then has Request::matches decide on the decoded blob. Sealing works on a row
 * in memory, so it has to come before put. The statements on whole groups of travelling rows serve
 * syncing, with a second table for changes whose owner is away.
 */
#include "platform/keychain/ItemTable.h"

#include "platform/keychain/SyncRecords.h"
#include "platform/values/Binary.h"

namespace keychain {
namespace {

// The steps build on each other's columns, so their order matters. After the second, items has
// eleven columns in the order that put fills by position, and sync has the one row that
// setSyncState updates. The third copies the columns but neither rows nor the primary key, so
// waiting can hold one identity for several owners.
constexpr sql::Step itemSteps[] = {
    {R"(
    CREATE TABLE items (identity BLOB PRIMARY KEY, reference BLOB, attributes BLOB, sealed BLOB, origin TEXT,
                        deleted INTEGER, unsent INTEGER,
                        access_group TEXT, service TEXT, account TEXT, view TEXT, travels INTEGER);
    CREATE INDEX items_by_service ON items (service);
    CREATE INDEX items_by_state ON items (travels, deleted);
    CREATE INDEX items_to_send ON items (view) WHERE unsent;
    CREATE TABLE sync (state BLOB);
)"},
    {R"(
    DROP INDEX items_to_send;
    ALTER TABLE items DROP COLUMN view;
    ALTER TABLE items RENAME COLUMN deleted TO state;
    CREATE INDEX items_to_send ON items (unsent);
    INSERT INTO sync VALUES (NULL);
)",
     "SELECT 1 FROM pragma_table_info('items') WHERE name = 'state'"},
    {"CREATE TABLE waiting AS SELECT '' AS owner, * FROM items WHERE false"},
};

// Attributes that are columns too, so that a query need not decode every row.
constexpr std::pair<std::string_view, const char*> narrowingColumns[] = {
    {kKeychainAttrAccessGroup, "access_group"}, {kKeychainAttrService, "service"}, {kKeychainAttrAccount, "account"}};

constexpr std::size_t itemReferenceSize = 16;

Path itemFile(const Device& device) { return device.libraryFolder() / "KeychainItems" / "items.db"; }

}  // namespace

ItemTable::ItemTable(Device& device, sql::Database database)
    : random_(&device.random), key_(sealingKeyInFile(device)), database_(std::move(database)) {}

Result<ItemTable> ItemTable::open(Device& device) {
    return ItemTable(device,
                     TRY(sql::Database::open(itemFile(device), itemSteps, {.readers = sql::Readers::needNoRoom})));
}

bool ItemTable::isAbsent(const Device& device) {
    // Other failures, such as a folder that may not be searched, do not count as absent.
    return access(itemFile(device).c_str(), F_OK) != 0 && errno == ENOENT;
}

// A row without a service has "" in that column, so a query for service "" still reaches it, and
// Request::matches treats the two as equal.
Result<std::vector<ItemRow>> ItemTable::matching(const Request& query) {
    std::string condition = "state = ?";
    Array arguments{int{ItemRow::live}};
    const auto narrow = [&](const std::string& column, Value value) {
        condition += " AND " + column + " = ?";
        arguments.push_back(std::move(value));
    };
    for (const auto& [key, column] : narrowingColumns)
        if (query.attributes.contains(key)) narrow(column, query.attributes.at(key));
    if (query.reference) narrow("reference", *query.reference);

    std::vector<ItemRow> rows;
    // A row that is updated in place keeps its rowid, and so its position among the results.
    TRY(each(condition + " ORDER BY rowid", arguments, [&](ItemRow row) {
        if (query.matches(row.attributes)) rows.push_back(std::move(row));
        return true;
    }));
    return rows;
}

// Finds rows in whatever state, so callers must look at state before they take the item as
// present. The identity is the primary key, hence there is no second row to go on to.
Result<std::optional<ItemRow>> ItemTable::withIdentity(const Bytes& identity) {
    std::optional<ItemRow> found;
    TRY(each("identity = ?", {identity}, [&](ItemRow row) {
        found = std::move(row);
        return false;
    }));
    return found;
}

Result<void> ItemTable::eachUnsent(const std::function<bool(ItemRow)>& wantsMore) {
    return each("unsent = 1", {}, wantsMore);
}

// The column numbers below follow the SELECT. A row whose attributes do not decode ends the scan
// with an error instead of being skipped, so callers do not act on a partial list.
Result<void> ItemTable::each(const std::string& condition, const Array& arguments,
                             const std::function<bool(ItemRow)>& wantsMore) {
    return database_.run("SELECT reference, attributes, sealed, origin, state, unsent FROM items WHERE " + condition,
                         arguments, [&](const sql::Statement& row) -> Result<bool> {
                             auto attributes = binary::decode(row.bytes(1)).value_or(Value()).to<Dictionary>();
                             if (!attributes) return posixError(posix::illegalSequence, "a keychain item is damaged");
                             return wantsMore({row.bytes(0), std::move(*attributes), row.bytes(2), row.text(3),
                                               static_cast<ItemRow::State>(row.integer(4)), row.integer(5) != 0});
                         });
}

Result<std::size_t> ItemTable::travellingCount() {
    std::size_t count = 0;
    TRY(database_.findsRow("SELECT count(*) FROM items WHERE travels = 1 AND state = ?", {int{ItemRow::live}},
                           [&](const sql::Statement& row) { count = row.integer(0); }));
    return count;
}

// On a conflict access_group, service and account stay as they are: they belong to the identity,
// so equal digests mean equal columns. travels is written again, because the accessibility can
// change while the identity does not.
Result<void> ItemTable::put(const ItemRow& row) {
    const Dictionary& item = row.attributes;
    return database_.run(
        "INSERT INTO items VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9, ?10, ?11) ON CONFLICT DO UPDATE SET"
        " reference = ?2, attributes = ?3, sealed = ?4, origin = ?5, state = ?6, unsent = ?7, travels = ?11",
        {identityOf(item), row.reference, binary::encode(item), row.sealed, row.origin, int{row.state}, row.unsent,
         item.get(kKeychainAttrAccessGroup, ""), item.get(kKeychainAttrService, ""), item.get(kKeychainAttrAccount, ""),
         travels(item)});
}

Result<void> ItemTable::erase(const ItemRow& row) {
    return database_.run("DELETE FROM items WHERE identity = ?", {identityOf(row.attributes)});
}

// Deletions that travel are marked as well, so that they are sent again.
Result<void> ItemTable::markAllUnsent() {
    return database_.run("UPDATE items SET unsent = 1 WHERE travels = 1 AND state <> ?",
                         {int{ItemRow::deletedHereOnly}});
}

Result<void> ItemTable::dropDeletions() {
    return database_.run("DELETE FROM items WHERE travels = 1 AND state <> ?", {int{ItemRow::live}});
}

// An item about the device itself, such as its key for unlocking, has its identifier as the service.
Result<void> ItemTable::setAside(const std::string& owner, const std::string& deviceID) {
    // Has to run before the delete, which takes the same rows. The owner comes first, as waiting
    // has that column in front of those of items.
    TRY(database_.run("INSERT INTO waiting SELECT ?1, * FROM items WHERE travels = 1 AND unsent = 1 AND service <> ?2",
                      {owner, deviceID}));
    return database_.run("DELETE FROM items WHERE travels = 1 AND service <> ?", {deviceID});
}

Result<void> ItemTable::takeBack(const std::string& owner) {
    // The owner '' sorts first, so where nobody's row and this owner's share an identity, nobody's
    // goes in and the other is ignored. The columns are listed to leave out owner.
    TRY(database_.run(
        "INSERT OR IGNORE INTO items SELECT identity, reference, attributes, sealed, origin, state, unsent,"
        " access_group, service, account, travels FROM waiting WHERE owner IN ('', ?) ORDER BY owner",
        {owner}));
    return database_.run("DELETE FROM waiting WHERE owner IN ('', ?)", {owner});
}

Result<void> ItemTable::dropSurplusDeletions() {
    // The highest rowids stay: were the bound 3, then of rows 9, 7, 5 and 2 only 2 would go. LIMIT
    // -1 means no limit and is there for the OFFSET. Unsent deletions are spared, since the
    // neighbourhood has yet to learn of them.
    return database_.run(
        "DELETE FROM items WHERE rowid IN (SELECT rowid FROM items WHERE travels = 1 AND state = ? AND NOT unsent"
        " ORDER BY rowid DESC LIMIT -1 OFFSET ?)",
        {int{ItemRow::deleted}, syncedItemsMax});
}

Result<Dictionary> ItemTable::syncState() {
    Bytes stored;
    TRY(database_.findsRow("SELECT state FROM sync", {}, [&](const sql::Statement& row) { stored = row.bytes(0); }));
    // A state that was never set or does not decode reads as an empty dictionary, not as an error.
    return binary::decode(stored).value_or(Value()).to<Dictionary>().value_or(Dictionary());
}

Result<void> ItemTable::setSyncState(const Dictionary& state) {
    // IS NOT also holds against the initial NULL, where <> would give NULL and update nothing. An
    // equal state causes no write.
    return database_.run("UPDATE sync SET state = ?1 WHERE state IS NOT ?1", {binary::encode(state)});
}

Result<void> ItemTable::seal(ItemRow& row, ByteView data) const {
    // The reference must be final by now, for unseal passes the row's reference again.
    row.sealed = TRY(key_->seal(data, row.reference, *random_));
    return {};
}

Result<Bytes> ItemTable::unseal(const ItemRow& row) const { return key_->unseal(row.sealed, row.reference); }

Bytes ItemTable::newReference() const { return random_->bytes(itemReferenceSize); }

}  // namespace keychain
