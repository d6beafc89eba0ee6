#include "platform/ether/Storage.h"

#include "platform/keychain/SealingKey.h"
#include "platform/queues/FreeSpace.h"

namespace ether {

namespace {

constexpr std::size_t smallMessageSizeMax = 4096;

// Reads its file once, and not for each message.
class RememberedKey final : public SealingKey {
public:
    explicit RememberedKey(std::shared_ptr<SealingKey> file) : file_(std::move(file)) {}

    Result<SecureBytes> forSealing() override {
        if (key_.empty()) key_ = TRY(file_->forSealing());
        return key_;
    }
    Result<SecureBytes> forUnsealing() override { return forSealing(); }

private:
    const std::shared_ptr<SealingKey> file_;
    SecureBytes key_;
};

}  // namespace

Storage::Storage(Device& device, Path folder)
    : folder(std::move(folder)),
      device_(device),
      key_(std::make_shared<RememberedKey>(sealingKeyInFile(device, this->folder / "sealing"))) {}

Result<sql::Database> Storage::open(std::string_view name, std::span<const sql::Step> steps,
                                    sql::Durability durability) const {
    sql::Database database = TRY(sql::Database::open(folder / (std::string(name) + ".sqlite"), steps,
                                                     {.durability = durability, .users = sql::Users::one}));
    TRY(database.run("PRAGMA wal_autocheckpoint = 4000"));  // pages; at each checkpoint all waits for the disk
    TRY(database.run("PRAGMA cache_size = -256"));          // in KiB
    return database;
}

bool Storage::hasRoomFor(std::size_t messageSize) const {
    return messageSize <= smallMessageSizeMax ||
           std::cmp_less_equal(messageSize, spaceAboveReserve(folder).valueOr(INT64_MAX));
}

Result<Bytes> Storage::seal(ByteView plain, std::string_view place) const {
    return key_->seal(plain, asBytes(place), device_.random);
}

Result<Bytes> Storage::unseal(ByteView sealed, std::string_view place) const {
    return key_->unseal(sealed, asBytes(place));
}

}  // namespace ether
