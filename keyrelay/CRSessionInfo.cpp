#include "keyrelay/CRSessionInfo.h"

#include "vuvidir/Logs.h"

namespace {
constexpr std::string_view sampleIdentifier = "00000000-0000-0000-0000-000000000000";
}  // namespace

CRSessionInfo CRSessionInfo::withNotification(const NotificationRequest& notification) {
    const Dictionary& userInfo = notification.content.userInfo;
    const std::string identifier = userInfo.get("deviceIdentifier", "");
    if (identifier.empty()) remote_log.notice("Cannot initialize session info, no device identifier");
    if (identifier == sampleIdentifier)
        return {trialIdentifier, "Enter text", ui::Image::named("KinvaleKeyboard-Placeholder")};
    return {identifier, userInfo.get("placeholderText", ""), ui::Image::withData(userInfo.get("appImage", Bytes()))};
}
