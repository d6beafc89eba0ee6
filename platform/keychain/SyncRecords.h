#pragma once

#include "platform/values/RecordFields.h"

// What a device and the neighbourhood tell each other when the keychain syncs.
namespace keychain {

// Of one synced item, data and attributes together, and of how many an account has.
inline constexpr std::size_t syncedItemSizeMax = 64 << 10, syncedItemsMax = 4096;

// One version of an item, or its deletion.
struct Change {
    Bytes key;  // the digest of the item's identity
    std::string view;
    Date modified;
    std::string origin;  // the device on which it was made
    bool deleted = false;
    Bytes content;  // attributes and data; the neighbourhood does not look inside

    // The greater one wins.
    std::pair<Date, std::string> version() const { return {modified, origin}; }

    static void fields(auto& change, auto field) {
        field("key", change.key);
        field("view", change.view);
        field("modified", change.modified);
        field("origin", change.origin);
        field("deleted", change.deleted);
        field("content", change.content);
    }
};

// The changes of one message.
struct Batch {
    static constexpr std::size_t countMax = 256, sizeMax = 1 << 20;  // the last change may pass the size

    void add(Change change) {
        size += change.view.size() + change.content.size();
        changes.push_back(std::move(change));
    }
    bool isFull() const { return changes.size() >= countMax || size >= sizeMax; }

    std::vector<Change> changes;
    std::size_t size = 0;
};

// How far a device has come with the changes of an account, which the neighbourhood numbers.
struct Position {
    std::string account, accountID;
    std::vector<std::string> viewsOff;
    std::string epoch;  // another one: the neighbourhood has lost what it had
    std::int64_t applied = 0;

    bool operator==(const Position&) const = default;
    static void fields(auto& position, auto field) {
        field("account", position.account);
        field("account-id", position.accountID);
        field("views-off", position.viewsOff);
        field("epoch", position.epoch);
        field("applied", position.applied);
    }
};

// Another device of the account, as one device sees it.
struct SyncPeer {
    std::string device;
    std::vector<std::string> viewsOff;
    bool sendPending = false;     // the neighbourhood has a change of ours that it has not applied
    bool messagePending = false;  // and the other way round

    static void fields(auto& peer, auto field) {
        field("device", peer.device);
        field("views-off", peer.viewsOff);
        field("send-pending", peer.sendPending);
        field("message-pending", peer.messagePending);
    }
};

}  // namespace keychain
