#pragma once

#include "platform/database/Database.h"

class Device;
struct SealingKey;

namespace ether {

// Where etherd or courierd keep what lasts: a folder of SQLite files, and the key that seals the secrets in them.
// Lives on its program's main queue.
class Storage {
public:
    Storage(Device& device, Path folder);

    // NAME.sqlite, which no other program can read meanwhile.
    Result<sql::Database> open(std::string_view name, std::span<const sql::Step> steps,
                               sql::Durability durability = sql::Durability::full) const;

    // The place names where the bytes will lie, so that they cannot pass for others.
    Result<Bytes> seal(ByteView plain, std::string_view place) const;
    Result<Bytes> unseal(ByteView sealed, std::string_view place) const;

    // Whether a message may be stored. Small ones may use what else stays free, since devices are run by them.
    bool hasRoomFor(std::size_t messageSize) const;

    const Path folder;

private:
    Device& device_;
    const std::shared_ptr<SealingKey> key_;
};

}  // namespace ether
