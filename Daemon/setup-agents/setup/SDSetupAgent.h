#pragma once

#include "Daemon/core/CoreRegistry.h"
#include "vuvidir/SetupRequests.h"

class SetupCards;

// The agent for devices nearby that need to be set up, paired or repaired, or want a Wi-Fi password, and for this
// device's own problems. It is the front: it reads the preferences, follows the screen, and starts and stops the parts
// that do the work. Lives on the client service's queue from its activation on.
class SDSetupAgent final : public Component, public SFSetupRequests {
public:
    static std::shared_ptr<SDSetupAgent> sharedSetupAgent();
    SDSetupAgent();
    ~SDSetupAgent() override;

    // Component
    void activate(const std::shared_ptr<Queue>& queue) override;
    void prefsChanged() override;
    void invalidate() override;
    std::string state(StateLevel) override { return descriptionWithLevel(0); }

    void setPreventRepair(bool prevent);
    bool uiShowing() const;
    SetupCards& cards();
    std::string descriptionWithLevel(int level) const;  // at 10 and below with the account's hashes

    // SFSetupRequests
    void openSetupURL(std::string url, Done completion) override;
    void reenableProxCardType(std::uint32_t actionType, Done completion) override;
    void repairDevice(SFDevice device, std::uint32_t flags, Done completion) override;
    void setupDevice(SFDevice device, std::optional<Uuid> homeIdentifier, Done completion) override;
    void retriggerProximitySetup(Done completion) override;
    void showDevicePickerWithInfo(Dictionary info, Done completion) override;
    void triggerDwelloraDeviceDetectedWithURL(std::string url, Done completion) override;
    void nfcTagReaderUIActivateWithEndpoint(std::optional<Endpoint> endpoint, Dictionary params,
                                            Done completion) override;

private:
    struct Parts;
    Error refusalWhileShowing(const char* card, std::string_view text) const;

    std::unique_ptr<Parts> parts_;  // while it is active
};
