#pragma once

#include "platform/database/Database.h"
#include "platform/keychain/ItemAttributes.h"
#include "platform/keychain/SealingKey.h"

namespace keychain {

// One identity's row. One that is not live has no data: it keeps older versions of a synced item from coming back.
struct ItemRow {
    enum State { live, deleted, deletedHereOnly };

    Bytes reference;
    Dictionary attributes;
    Bytes sealed;
    std::string origin;  // the device that has made the last change
    State state = live;
    bool unsent = false;  // the neighbourhood does not have that change yet
};

// The file of the keychain's items, which all programs of the device share. For one thread at a time.
class ItemTable {
public:
    static Result<ItemTable> open(Device& device);
    static bool isAbsent(const Device& device);  // nothing was ever stored

    sql::Database& database() { return database_; }

    Result<std::vector<ItemRow>> matching(const Request& query);  // live ones, the oldest first
    Result<std::optional<ItemRow>> withIdentity(const Bytes& identity);
    Result<void> eachUnsent(const std::function<bool(ItemRow)>& wantsMore);
    Result<std::size_t> travellingCount();

    Result<void> put(const ItemRow& row);  // in place of the one with its identity
    Result<void> erase(const ItemRow& row);

    // These are about the rows that travel.
    Result<void> markAllUnsent();
    Result<void> dropDeletions();
    // All go, but for those about this device. What the neighbourhood does not have yet waits until its owner is back.
    Result<void> setAside(const std::string& owner, const std::string& deviceID);
    Result<void> takeBack(const std::string& owner);  // and nobody's; an item that is here by now stays
    Result<void> dropSurplusDeletions();

    Result<Dictionary> syncState();
    Result<void> setSyncState(const Dictionary& state);

    Result<void> seal(ItemRow& row, ByteView data) const;  // for the row's reference alone
    Result<Bytes> unseal(const ItemRow& row) const;
    Bytes newReference() const;

private:
    ItemTable(Device& device, sql::Database database);
    Result<void> each(const std::string& condition, const Array& arguments,
                      const std::function<bool(ItemRow)>& wantsMore);

    Random* random_;
    std::shared_ptr<SealingKey> key_;
    sql::Database database_;
};

}  // namespace keychain
