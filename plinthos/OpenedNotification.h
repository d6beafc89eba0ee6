#pragma once

#include "platform/queues/Timer.h"
#include "platform/usernotes/NotificationProtocol.h"
#include "plinthos/GuestLine.h"

// A notification that its extension fills, from the attempt to start that until the view closes.
class OpenedNotification : private usernotes::ExtensionHost {
public:
    // Each may destroy it.
    struct Events {
        std::function<void(Done)> noExtension;  // gets the opener's completion
        Task closed;
        Task dismissed;
        std::function<void(const NotificationAction&, Done)> actionChosen;
    };

    OpenedNotification(Compositor& compositor, std::uint64_t number, std::string bundleIdentifier,
                       const NotificationRequest& request, Events events, Done opened);
    ~OpenedNotification() override;

    void replace(const NotificationRequest& request);
    void handOn(const NotificationRequest& further) { guest_->receive(further); }
    // `ended` may destroy it, and does not come once that has happened.
    void respond(NotificationResponse response, std::function<void(NotificationResponseOption)> ended, Done delivered);

    const std::uint64_t number;

private:
    void update(screen::Update update) override;
    void fail(Error error) override;
    void setPreferredHeight(double points) override;
    void setActions(std::vector<NotificationAction> actions) override;
    void dismiss() override;

    void appeared();
    void lost();
    void handleOwn(const screen::Action& action, Done done);

    const std::string bundleIdentifier_;
    const Events events_;
    Done opened_;
    bool appeared_ = false;
    std::vector<NotificationAction> actions_;
    Layer head_, body_, buttons_;
    GuestLine<usernotes::ExtensionGuest> guest_;
    Timer startLimit_;
    Lifetime lifetime_;
};

inline constexpr std::size_t notificationActionsMax = 8;
