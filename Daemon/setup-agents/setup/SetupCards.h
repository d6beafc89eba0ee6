#pragma once

#include <list>

#include "Daemon/setup-agents/CardSlot.h"
#include "Daemon/setup-agents/SystemNames.h"
#include "platform/plinthos/BLXApplicationStateMonitor.h"
#include "platform/settings/ManagedFacts.h"
#include "vuvidir/nearby/SFDevice.h"

struct SetupCard {
    const char* mainController;
    const char* label;                             // for the log
    std::span<const std::string_view> unlessApps;  // it does not come while one of these is in front
    const Fact<bool>* allowedBy = nullptr;         // management's; without it none comes, and this one goes
};

namespace setupCard {
inline constexpr SetupCard tvBoxSetup{"TelvaneSetupMainController", "TelvaneSetupUI", {}, &facts::setupAllowed};
inline constexpr SetupCard tvBoxPairing{"PINPairMainController", "PairUI", systemName::tvRemoteApps,
                                        &facts::setupAllowed};
inline constexpr SetupCard phoneSetup{"QuolmSetupMainController", "QuolmSetupUI", {}, &facts::setupAllowed};
inline constexpr SetupCard repair{"RepairMainController", "RepairUI", {}, &facts::setupAllowed};
inline constexpr SetupCard speakerSetup{"R417SetupMainController", "R417SetupUI", {}, &facts::setupAllowed};
inline constexpr SetupCard homeAudioSetup{"QRASetupMainController", "QRASetupUI", {}, &facts::setupAllowed};
inline constexpr SetupCard watchSetup{"CuffinSetupViewControllerProxy", "CuffinSetupUI", systemName::watchCompanionApps,
                                      &facts::setupAllowed};
inline constexpr SetupCard wifiPassword{
    "PasswordSharingViewControllerProxy", "WiFiPasswordSharing", {}, &facts::passwordSharingAllowed};
inline constexpr SetupCard homeAccessory{"DwelloraDeviceDetectedMainController", "DwelloraDeviceDetected"};
inline constexpr SetupCard tagReader{"NFCTagReaderMainController", "NFCUI"};
inline constexpr SetupCard devicePicker{"ProfileDevicePickerMainController", "DevicePicker"};
}  // namespace setupCard

// The setup agent's one card, and the address that waits for its end. Lives on the agent's queue.
class SetupCards {
public:
    explicit SetupCards(std::shared_ptr<Queue> queue);

    // Each replaces the card that is up, and answers why none has come. One that first has to see which app is in front
    // answers no error.
    Error start(const SetupCard& card, const SFDevice& device, Dictionary extraInfo = {},
                std::optional<Endpoint> endpoint = {});
    enum class AutoStart { no, yes };
    Error uiStartSetupQuolm(const SFDevice& device, AutoStart autoStart);
    Error uiStartRepair(const SFDevice& device, std::uint32_t flags);
    Error uiStartSetupWatch(const SFDevice& device);
    Error uiStartWiFiPasswordSharing(const SFDevice& device);
    Error uiStartDwelloraDeviceDetectedWithURL(const std::string& url);

    static SFDevice freshDevice();  // for a card that is about none

    bool showing() const { return slot_.showing() || !frontmostChecks_.empty(); }  // or about to
    void openSetupURL(std::string url);                                            // now, or when the card has gone
    void stop();  // takes the card down, and drops all that waits

private:
    void unlessFrontmost(const SetupCard& card, Task start);
    Error raise(const SetupCard& card, const SFDevice& device, const Dictionary& extraInfo,
                std::optional<Endpoint> endpoint);
    void takeDownIfForbidden(const Fact<bool>& allowedBy);
    void openWaitingURL();

    const std::shared_ptr<Queue> queue_;
    CardSlot slot_;
    Subscription prohibition_;  // of the last card
    std::optional<std::string> setupURL_;
    std::list<BLXApplicationStateMonitor> frontmostChecks_;
    Lifetime lifetime_;
};

// From the device's first sighting until now; nothing for one that was never sighted.
Duration timeSinceFound(const SFDevice& device);
