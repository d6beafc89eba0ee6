#pragma once

#include "platform/values/Error.h"

// The names by which the home process and its clients know each other.
namespace plinthos {

inline constexpr const char* identifier = "com.velmar.plinthos";

// Who may raise cards and user alerts, and show a system-UI window.
inline constexpr const char* alertsEntitlement = "com.velmar.plinthos.alerts";
inline constexpr const char* notificationsEntitlement = "com.velmar.plinthos.notifications";
// Who may consume presses of the side button, and suppress the wallet's pre-arm.
inline constexpr const char* buttonsEntitlement = "com.velmar.plinthos.buttons";
// Who may see the screen and act for the user.
inline constexpr const char* viewerEntitlement = "com.velmar.plinthos.viewer";
// The home process's own, by which cards, extensions, apps and the renderer know it.
inline constexpr const char* homeEntitlement = "com.velmar.plinthos.home";

inline constexpr std::string_view errorDomain = "Plinthos";
enum class Failure {
    notEntitled = 1,
    noHomeScreen,
    unknownClass,
    notConfigured,  // the card did not finish configuring itself in time
    programEnded,   // the one that fills the layer, or the home process
    tooMuch,        // beyond a bound
    outOfReach,     // no finger could do that
    notFound,
};
Error makeError(Failure failure, std::string text);

}  // namespace plinthos
