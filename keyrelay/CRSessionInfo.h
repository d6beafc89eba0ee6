#pragma once

#include "platform/ui/Style.h"
#include "platform/usernotes/UserNotification.h"

// What a notification says of the device that wants text or a password.
struct CRSessionInfo {
    static constexpr const char* trialIdentifier = "00000000-0000-0000-0000-000000000001";
    static constexpr const char* secondTrialIdentifier = "00000000-0000-0000-0000-000000000002";

    static CRSessionInfo withNotification(const NotificationRequest& notification);

    std::string deviceIdentifier;  // empty: it names no device
    std::string placeholderText;
    ui::Image appImage;
};
