#pragma once

#include <set>

#include "platform/keychain/ItemTable.h"
#include "platform/keychain/SyncRecords.h"

namespace keychain {

// A device's copy of its account's synced items: what it has to send, what it takes of what comes, and how far it has
// come. Each call that writes is one transaction. For one thread at a time.
class Replica {
public:
    struct State {
        Position position;
        std::vector<SyncPeer> peers;  // as last heard

        static void fields(auto& state, auto field) {
            field("position", state.position);
            field("peers", state.peers);
        }
    };

    // One exchange with the neighbourhood.
    struct Progress {
        std::vector<Change> delivered;  // ours, which it has now
        std::vector<Change> received;
        State state;  // afterwards
    };

    static Result<Replica> open(Device& device);

    Result<State> state();

    // Brings the position in line with the facts. The items are those of the account: they go when somebody signs out
    // or another person signs in, and what was not sent yet waits here for its owner.
    Result<Position> followFacts();
    // For a neighbourhood that has none of our items.
    Result<void> beginEpoch(const std::string& epoch);

    Result<bool> hasUnsent(const std::vector<std::string>& viewsOff);
    // A batch, without the keys in `passedOver`. An item that cannot be read is added to those.
    Result<std::vector<Change>> unsent(const std::vector<std::string>& viewsOff, std::set<Bytes>& passedOver);
    Result<void> record(const Progress& progress);

private:
    Replica(Device& device, ItemTable table) : device_(&device), table_(std::move(table)) {}

    Result<void> change(const std::function<Result<void>(State&)>& body);
    Result<Change> changeOf(const ItemRow& row);
    Result<void> markSent(const Change& change);
    Result<bool> apply(const Change& change);  // whether it has won

    Device* device_;
    ItemTable table_;
};

// After each change of the account. Also courierd follows it, but may run later, and then takes a sign-out and the next
// sign-in for one step.
void followAccount(Device& device = Device::current());

}  // namespace keychain
