/*
 * Holds the fixed texts that separate processes must agree on: service names, a notification name,
 * entitlements and assertions. They are matched as text, so changing one here without the other
 * side breaks the match with no error from the compiler.
 */
#pragma once

#include <string_view>

// The names by which conveyd and its clients find each other.

inline constexpr std::string_view kSFLegacyServiceName = "com.velmar.conveyd";
inline constexpr std::string_view kSFClientServiceName = "com.velmar.SharingServices";

inline constexpr std::string_view kSFDaemonStartedName = "com.velmar.conveyd.daemon.started";  // a notify name

// The prefix is not the same for all entitlements: some start with "com.velmar.sharing", others
// with "com.velmar.private.flicket", so none can be built from its last part alone.
inline constexpr std::string_view kSFEntitlementClient = "com.velmar.sharing.Client";
inline constexpr std::string_view kSFEntitlementSession = "com.velmar.sharing.Session";
inline constexpr std::string_view kSFEntitlementRemoteInteraction = "com.velmar.sharing.RemoteInteractionSession";
inline constexpr std::string_view kSFEntitlementDiagnostics = "com.velmar.sharing.Diagnostics";
inline constexpr std::string_view kSFEntitlementFlicketBrowse = "com.velmar.private.flicket.browse";
inline constexpr std::string_view kSFEntitlementFlicketSendAs = "com.velmar.private.flicket.send-as";
inline constexpr std::string_view kSFEntitlementFlicketSettings = "com.velmar.private.flicket.settings";

inline constexpr std::string_view kSFAssertionPreventKinvaleKeyboard = "com.velmar.sharing.PreventKinvaleKeyboard";
inline constexpr std::string_view kSFAssertionPreventProxCards = "com.velmar.sharing.PreventProxCards";
inline constexpr std::string_view kSFAssertionPreventVelmarCardActivation =
    "com.velmar.sharing.PreventVelmarCardActivation";
