#pragma once

#include "platform/ether/Frame.h"
#include "platform/keychain/SyncRecords.h"

// The messages of ServiceID::keychain.
namespace ether::keychainSync {

// Says where the device stands, and gets one Answer.
struct Exchange {
    static constexpr std::uint8_t number = 1;
    keychain::Position position;
    bool unlocked = false;  // else no change goes either way
    std::vector<keychain::Change> changes;

    static void fields(auto& exchange, auto field) {
        field("position", exchange.position);
        field("unlocked", exchange.unlocked);
        field("changes", exchange.changes);
    }
};

struct Answer {
    enum class Outcome {
        served,
        noRoute,     // the device is not online, or not of that account: a Nudge follows when that may have changed
        otherEpoch,  // begin again, in `epoch`
        failed,      // try again later
    };

    static constexpr std::uint8_t number = 2;
    Outcome outcome = Outcome::failed;
    std::string epoch;
    std::vector<Bytes> refused;  // keys: too large, or the account is full
    std::vector<keychain::Change> changes;
    std::int64_t upTo = 0;  // `applied`, once these are
    std::vector<keychain::SyncPeer> peers;

    static void fields(auto& answer, auto field) {
        field("outcome", answer.outcome);
        field("epoch", answer.epoch);
        field("refused", answer.refused);
        field("changes", answer.changes);
        field("up-to", answer.upTo);
        field("peers", answer.peers);
    }
};

// An Exchange may now be answered differently. At most one comes between two of them.
using Nudge = MessageWithoutFields<3>;

}  // namespace ether::keychainSync
