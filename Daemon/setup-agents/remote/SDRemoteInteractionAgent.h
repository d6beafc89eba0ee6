#pragma once

#include "Daemon/setup-agents/remote/KeyboardOffers.h"
#include "Daemon/setup-agents/remote/KeyboardSession.h"
#include "Daemon/setup-agents/remote/TextEventService.h"

// The remote keyboard: starts and stops its two roles as the preferences say, and keeps the notification of a device
// that is being typed on up to date. Lives on the client service's queue, for as long as the program.
class SDRemoteInteractionAgent final : public Component, public SDSharedRemoteTextInputDelegate {
public:
    static std::shared_ptr<SDRemoteInteractionAgent> sharedAgent();

    void setPreventNotifications(bool prevents);

    // The client role runs while a session does. kSFStatusParameter for one without a peer.
    Result<void> sessionStart(KeyboardSession& session);
    void sessionStop(KeyboardSession& session);

    // Diagnostics, with the device whose identifier is all zeros. They do nothing until the client role has run.
    void testKeyboardPost(std::string_view argument);
    void testKeyboardPostThenUpdate();
    void testKeyboardRemove();
    void testKeyboardUpdate();
    void testWithDelay(Task test);

    // Component
    void activate(const std::shared_ptr<Queue>& queue) override;
    void prefsChanged() override;
    void invalidate() override;
    std::string state(StateLevel) override;

private:
    void update();

    std::shared_ptr<Queue> queue_;
    bool clientEnabled_ = false, serverEnabled_ = false;
    KeyboardOffers::Settings settings_;
    std::shared_ptr<SDNotificationManager> notificationManager_;
    std::optional<KeyboardOffers> client_;
    std::optional<TextEventService> server_;
    std::set<const KeyboardSession*> sessions_;
    Subscription lockChanges_;
    Lifetime lifetime_;
};
