#pragma once

#include "etherd/Neighbourhood.h"
#include "etherd/SyncedItems.h"
#include "platform/ether/KeychainMessages.h"

namespace etherd {

// The cloud of the keychain's sync: takes a device's changes, and gives it those of its account that it has not
// applied. A device asks; all that comes unasked is a nudge.
class KeychainService final : public Service {
public:
    static constexpr ServiceID id = ServiceID::keychain;

    static Result<std::unique_ptr<Service>> open(Neighbourhood& neighbourhood);
    KeychainService(Neighbourhood& neighbourhood, SyncedItems items);

    void received(Caller& caller, const Frame& frame) override;
    void left(Caller& caller) override;
    void layoutChanged() override;
    void forget(const DeviceID& device) override;

private:
    using Exchange = ether::keychainSync::Exchange;
    using Answer = ether::keychainSync::Answer;

    // One exchange while it is served.
    struct Round {
        const DeviceID& device;
        const Exchange& exchange;
        Answer answer;
        std::vector<Bytes> inStep, outdated;  // keys of its changes: we have that version; we have a later one
        std::vector<DeviceID> senders;        // of the answer's changes
        bool tookChange = false, moved = false;
    };

    // All that an answer takes from the layout.
    struct Member {
        DeviceID device;
        std::string account, accountID;
        bool isOnline;

        bool operator==(const Member&) const = default;
    };

    std::vector<Member> membersNow() const;
    bool hasRoute(const DeviceID& device, const keychain::Position& position) const;
    Result<void> serve(Round& round);
    Result<void> takeChanges(Round& round);
    Result<void> giveChanges(Round& round);
    Result<void> describePeers(Round& round);
    void announce(const Round& round);
    static void fail(Caller& caller, const Error& error);
    void nudge(const std::function<bool(const DeviceID&)>& concerns);

    Neighbourhood& neighbourhood_;
    SyncedItems items_;
    std::map<std::uint64_t, Caller*> awaitingNudge_;
    std::vector<Member> members_;
};

}  // namespace etherd
