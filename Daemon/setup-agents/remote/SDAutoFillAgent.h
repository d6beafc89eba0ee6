#pragma once

#include "Daemon/core/CoreRegistry.h"
#include "Daemon/setup-agents/remote/AutoFillOffers.h"
#include "Daemon/setup-agents/remote/GrantingDesk.h"
#include "Daemon/setup-agents/remote/NearRemotes.h"

// Gives passwords to near devices that ask for one. It is the front: it starts and stops its parts as the preferences,
// the screen and the lock say. Lives on the client service's queue, for as long as the program.
class SDAutoFillAgent final : public Component, private AutoFillOffers::Surroundings {
public:
    static std::shared_ptr<SDAutoFillAgent> sharedAgent();

    void setPreventNotifications(bool prevents);
    GrantingDesk* granting() { return desk_ ? &*desk_ : nullptr; }        // while it is active
    Error triggerProximityAutoFillDetectedWithURL(std::string_view url);  // raises nothing

    // Diagnostics
    void testUI(std::string_view argument);
    void testRemote(std::string_view argument);
    void testService(std::string_view argument);
    void testKeychain(std::string_view argument);

    // Component
    void activate(const std::shared_ptr<Queue>& queue) override;
    void prefsChanged() override;
    void invalidate() override;
    std::string state(StateLevel) override;

private:
    void update();
    void observeDevice();
    void uiLockStatusChanged();
    void deactivateUIDelay();

    bool pickerIsShowing() const override { return desk_->pickerIsShowing(); }
    bool remoteIsNear() const override { return remotes_ && !remotes_->devices().empty(); }
    bool uiDelayActive() const override { return uiDelayTimer_.has_value(); }
    std::optional<Uuid> grantingPeer() const override { return desk_->peer(); }

    std::shared_ptr<Queue> queue_;
    std::shared_ptr<SDNotificationManager> notificationManager_;
    bool prefGrantingEnabled_ = false, prefRequestingEnabled_ = false, proximityEnabled_ = false,
         scanningEnabled_ = false;
    bool testingService_ = false;
    AutoFillOffers::Settings settings_;
    std::optional<GrantingDesk> desk_;
    std::optional<AutoFillOffers> offers_;
    std::optional<NearRemotes> remotes_;
    std::optional<Timer> uiDelayTimer_;
    std::vector<Subscription> deviceChanges_;  // none: the screen counts as off
};
