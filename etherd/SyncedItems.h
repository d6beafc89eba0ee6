#pragma once

#include "platform/ether/DeviceInfo.h"
#include "platform/ether/Storage.h"
#include "platform/keychain/SyncRecords.h"

class Random;

namespace etherd {

// The winning version of each synced keychain item, by account and sealed, and how far each device has applied them.
// Every change gets a number higher than all before. Lives on the main queue.
class SyncedItems {
public:
    struct Stored {
        std::int64_t number;
        ether::DeviceID sender;
        keychain::Change change;
    };
    enum class Verdict { taken, known, outdated, refused };

    static Result<SyncedItems> open(ether::Storage& storage, Random& random);

    // All devices offer their items anew in a new epoch if one here is damaged, or if this device has applied more
    // changes than it was told: then an older copy of the file was put back. Once in etherd's life is enough, and
    // bounds what a device that lies can cause.
    Result<void> renewIfIncomplete(const ether::DeviceID& device, const keychain::Position& applied,
                                   const std::string& newEpoch);
    const std::string& epoch() const { return epoch_; }
    Result<void> transaction(const std::function<Result<void>()>& body);

    // A position stands for its account in all of these, and for its views and its progress where they matter.
    Result<std::int64_t> latest(const keychain::Position& position);
    Result<Verdict> offer(const keychain::Position& position, const ether::DeviceID& sender,
                          const keychain::Change& change);
    Result<void> dropSurplusDeletions(const keychain::Position& position);
    Result<void> eachUnapplied(const keychain::Position& position, const std::function<bool(Stored)>& wantsMore);
    Result<std::optional<Stored>> find(const keychain::Position& position, const Bytes& key);
    Result<bool> hasUnapplied(const keychain::Position& position, const ether::DeviceID& sender);

    Result<std::optional<keychain::Position>> positionOf(const ether::DeviceID& device);
    Result<void> setPosition(const ether::DeviceID& device, const keychain::Position& position);
    Result<void> setTold(const ether::DeviceID& device, std::int64_t upTo);  // after its position
    Result<void> forget(const ether::DeviceID& device);                      // its items stay: they are the account's

private:
    SyncedItems(ether::Storage& storage, sql::Database database, std::string epoch);

    Result<void> joinAccountServers();
    Result<void> join(const keychain::Position& former);
    Result<void> each(const keychain::Position& position, const std::string& condition, const Value& argument,
                      const std::function<bool(Stored)>& wantsMore);
    Result<std::int64_t> number(const std::string& query, const Array& arguments);

    ether::Storage* storage_;
    sql::Database database_;
    std::string epoch_;
    bool wasRenewed_ = false, isDamaged_ = false;
};

}  // namespace etherd
