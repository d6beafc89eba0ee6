#include "platform/keychain/ItemTable.h"

#include "platform/values/Binary.h"

namespace keychain {
namespace {

constexpr const char* itemSchema = R"(
    CREATE TABLE items (identity BLOB PRIMARY KEY, reference BLOB, attributes BLOB, sealed BLOB, origin TEXT,
                        deleted INTEGER, unsent INTEGER,
                        access_group TEXT, service TEXT, account TEXT, view TEXT, travels INTEGER);
    CREATE INDEX items_by_service ON items (service);
    CREATE INDEX items_by_state ON items (travels, deleted);
    CREATE INDEX items_to_send ON items (view) WHERE unsent;
    CREATE TABLE sync (state BLOB);
)";

// Attributes that are columns too, so that a query need not decode every row.
constexpr std::pair<std::string_view, const char*> narrowingColumns[] = {
    {kKeychainAttrAccessGroup, "access_group"}, {kKeychainAttrService, "service"}, {kKeychainAttrAccount, "account"}};

constexpr std::size_t itemReferenceSize = 16;

Path itemFile(const Device& device) { return device.libraryFolder() / "KeychainItems" / "items.db"; }

}  // namespace

ItemTable::ItemTable(Device& device, sql::Database database)
    : random_(&device.random), key_(sealingKeyInFile(device)), database_(std::move(database)) {}

Result<ItemTable> ItemTable::open(Device& device) {
    return ItemTable(device, TRY(sql::Database::open(itemFile(device), itemSchema)));
}

bool ItemTable::isAbsent(const Device& device) {
    return access(itemFile(device).c_str(), F_OK) != 0 && errno == ENOENT;
}

Result<std::vector<ItemRow>> ItemTable::matching(const Request& query) {
    std::string condition = "NOT deleted";
    Array arguments;
    const auto narrow = [&](const std::string& column, Value value) {
        condition += " AND " + column + " = ?";
        arguments.push_back(std::move(value));
    };
    for (const auto& [key, column] : narrowingColumns)
        if (query.attributes.contains(key)) narrow(column, query.attributes.at(key));
    if (query.reference) narrow("reference", *query.reference);

    std::vector<ItemRow> rows = TRY(where(condition, arguments));
    std::erase_if(rows, [&](const ItemRow& row) { return !query.matches(row.attributes); });
    return rows;
}

Result<std::optional<ItemRow>> ItemTable::withIdentity(const Bytes& identity) {
    std::vector<ItemRow> rows = TRY(where("identity = ?", {identity}));
    return rows.empty() ? std::nullopt : std::optional(std::move(rows.front()));
}

Result<std::vector<ItemRow>> ItemTable::where(const std::string& condition, const Array& arguments) {
    std::vector<ItemRow> rows;
    TRY(database_.run("SELECT reference, attributes, sealed, origin, deleted, unsent FROM items WHERE " + condition +
                          " ORDER BY rowid",
                      arguments, [&](const sql::Statement& row) -> Result<bool> {
                          auto attributes = binary::decode(row.bytes(1)).value_or(Value()).to<Dictionary>();
                          if (!attributes) return posixError(posix::badMessage, "a keychain item is damaged");
                          rows.push_back({row.bytes(0), std::move(*attributes), row.bytes(2), row.text(3),
                                          row.integer(4) != 0, row.integer(5) != 0});
                          return true;
                      }));
    return rows;
}

Result<std::size_t> ItemTable::travellingCount() {
    std::size_t count = 0;
    TRY(database_.findsRow("SELECT count(*) FROM items WHERE travels = 1 AND deleted = 0", {},
                           [&](const sql::Statement& row) { count = row.integer(0); }));
    return count;
}

Result<void> ItemTable::put(const ItemRow& row) {
    const Dictionary& item = row.attributes;
    return database_.run(
        "INSERT INTO items VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9, ?10, ?11, ?12) ON CONFLICT DO UPDATE SET"
        " reference = ?2, attributes = ?3, sealed = ?4, origin = ?5, deleted = ?6, unsent = ?7, travels = ?12",
        {identityOf(item), row.reference, binary::encode(item), row.sealed, row.origin, row.deleted, row.unsent,
         item.get(kKeychainAttrAccessGroup, ""), item.get(kKeychainAttrService, ""), item.get(kKeychainAttrAccount, ""),
         item.get(kKeychainAttrSyncViewHint, ""), travels(item)});
}

Result<void> ItemTable::erase(const ItemRow& row) {
    return database_.run("DELETE FROM items WHERE identity = ?", {identityOf(row.attributes)});
}

Result<void> ItemTable::seal(ItemRow& row, ByteView data) const {
    row.sealed = TRY(key_->seal(data, row.reference, *random_));
    return {};
}

Result<Bytes> ItemTable::unseal(const ItemRow& row) const { return key_->unseal(row.sealed, row.reference); }

Bytes ItemTable::newReference() const { return random_->bytes(itemReferenceSize); }

}  // namespace keychain
