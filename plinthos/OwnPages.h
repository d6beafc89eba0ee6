#pragma once

#include "platform/alerts/UserAlerts.h"
#include "platform/plinthos/Scene.h"
#include "platform/usernotes/UserNotification.h"

// The pages that the home process shows itself.
namespace ownPages {

// The elements that take input or change. Buttons count up from the first.
inline constexpr screen::ElementId page = 1, close = 2, field = 3, hint = 4, firstButton = 100;

screen::Element alert(const UserAlert& alert);  // the default button, then the other one
// The button that submits, then Cancel. `purpose` says what else the passcode does.
screen::Element passcode(std::string_view purpose);
screen::Element app(const std::string& bundleIdentifier, const std::string& name, const std::string& url);

screen::Element banner(const std::string& bundleIdentifier, const NotificationContent& content);
screen::Element notificationHead(const std::string& bundleIdentifier, const NotificationContent& content);
screen::Element notificationActions(const std::vector<NotificationAction>& actions);

}  // namespace ownPages
