#pragma once

#include <functional>

#include "platform/values/Result.h"

namespace wifi {
class Radio;
}

// A network that this device hosts.
struct RadioNetwork {
    static constexpr int hostAPRole = 3;

    std::string name;
    int channel = 0, role = 0;
};

inline constexpr std::string_view kRadioHostApEnabledKey = "HostApEnabled";

// The access point, for the features of the program that runs wifi::Radio. For any other queue than the radio's; a
// change has been made when its call returns. The password is in HotspotPassword.h.
class RadioClient {
public:
    enum class AtOnce { no, yes };  // yes: the access point goes down with the discovery

    static std::optional<RadioClient> create();  // nothing: this program has no Wi-Fi device

    // One for each program. It comes on the radio's queue.
    void registerHostApStateChangedCallback(std::function<void(Dictionary event)> callback) const;

    bool isTetheringSupported() const;
    std::vector<RadioNetwork> copyHostedNetworks() const;  // never waits
    bool hasSwitchOn() const;      // at once, whereas the tethering service publishes it as soon as it can
    bool userHasSwitchOn() const;  // also where it was on already
    bool qtsDiscoveryState() const;
    void setQTSDiscoveryState(bool on, AtOnce atOnce) const;
    void setQTSState(int state) const;  // 0 takes the access point down

private:
    explicit RadioClient(std::shared_ptr<wifi::Radio> radio) : radio_(std::move(radio)) {}

    std::shared_ptr<wifi::Radio> radio_;
};

// Sets the tethering service's switch (Tetherline.h), likewise. False: this program does not run the service.
bool VARNEKSetGlobalServiceState(int state);

// Writes a few lines about the state of Wi-Fi to the descriptor. It waits.
Result<void> whirlcap_dump_output(int descriptor);
