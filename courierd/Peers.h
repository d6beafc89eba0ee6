#pragma once

#include "platform/ether/Client.h"
#include "platform/ether/PeerList.h"
#include "platform/queues/Lifetime.h"
#include "platform/queues/Timer.h"

namespace courierd {

inline constexpr Duration pauseAfterFailure = 10s;  // of the disk, before it is tried again

// The device's own and paired devices: follows the directory, and keeps the list in its files for all programs. A lost
// neighbourhood, or one that has lost its memory, takes no device off the list. Lives on the main queue.
class Peers {
public:
    struct Handlers {
        Task changed;  // never from inside a call
        // Once: the neighbourhood knows of this device, or it cannot be reached, or has refused the device.
        std::function<void(const Error&)> answered;
    };

    Peers(std::shared_ptr<Queue> queue, Device& device, Handlers handlers);
    // Reads the list, before any part needs it: one that could not be read would be an empty one, and what waits for
    // its devices would fail.
    Result<void> open();

    const ether::PeerList& list() const { return list_; }
    bool hasPairing() const;

    // All of this device's pairings, those that are being made too. The list has them when this returns, and keeps
    // them over restarts. The description serves until the directory gives a newer one.
    struct Paired {
        ether::DeviceInfo info;
        std::string pairingID;
        bool active = false;
    };
    void setPairings(const std::vector<Paired>& pairings);

    void accountChanged();

private:
    void watch();
    void heard(const ether::directory::Peers& heard);
    void lost(const Error& error);
    void adopt(ether::PeerList list);
    void publish();
    void tellAnswered(const Error& error);

    const std::shared_ptr<Queue> queue_;
    Device& device_;
    Handlers handlers_;
    ether::PeerList list_;
    Timer retry_;
    std::optional<ether::Client> directory_;  // once the list was read
    Lifetime lifetime_;
};

}  // namespace courierd
