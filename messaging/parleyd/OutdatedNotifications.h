#pragma once

#include "platform/chatter/Chatterhub.h"
#include "platform/usernotes/UserNotificationCenter.h"

// Takes down the messages app's notifications of messages that have been read or deleted, here or on another device:
// the app itself runs only while messages come in. Lives on the main queue.
class OutdatedNotifications {
public:
    explicit OutdatedNotifications(Chatterhub& hub) : hub_(hub) {}

    void remove();

private:
    void look();
    void finish();
    bool isOutdated(const NotificationRequest& notification);

    Chatterhub& hub_;
    std::optional<UserNotificationCenter>
        center_;  // only during a look, so that the app is still launched for a response
    bool again_ = false;
    Lifetime lifetime_;
};
