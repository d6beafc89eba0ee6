#pragma once

#include <mutex>

#include "platform/ether/PeerList.h"
#include "platform/launch/NotifyName.h"
#include "platform/qdn/QDNDevice.h"
#include "platform/qdn/Topics.h"

namespace qdn {

// The device's peers and its account, read from their files only when they have changed. While that fails the last ones
// count. For any thread.
class Roster {
public:
    explicit Roster(const Device& device);

    std::vector<ether::KnownPeer> peers();
    std::vector<QDNDevice> devices(const Topic& topic);
    std::optional<QDNDevice> find(const Topic& topic, std::string_view destination);
    std::optional<QDNAccount> account();

private:
    void refreshLocked();

    const Device& device_;
    const NotifyName peerChanges_, accountChanges_;

    std::mutex mutex_;
    std::optional<std::pair<std::uint64_t, std::uint64_t>> readAt_;
    ether::PeerList peers_;
    std::optional<QDNAccount> account_;
};

}  // namespace qdn
