#pragma once

#include <string_view>

// The notifications of browsing, posted on the main queue on the in-process centre.

// The nodes of one domain or workgroup have changed; the user info names it.
inline constexpr std::string_view kBrowsingHallonetChanged = "com.velmar.conveyd.HallonetChanged";
inline constexpr std::string_view kBrowsingOptDiscsChanged = "com.velmar.conveyd.OptDiscsChanged";
inline constexpr std::string_view kBrowsingFlicketChanged = "com.velmar.conveyd.FlicketChanged";
inline constexpr std::string_view kBrowsingNetbiosChanged = "com.velmar.conveyd.NetbiosChanged";
inline constexpr std::string_view kBrowsingNeighborhoodNameKey = "NeighborhoodName";

// A beaming browser has been made, or has ended.
inline constexpr std::string_view kBrowsingFlicketStatusChanged = "com.velmar.conveyd.FlicketStatusChanged";

// The nodes of a shared browser have changed. The first carries an object when clients should hear of it at once.
inline constexpr std::string_view kBrowsingConnectedChanged = "com.velmar.conveyd.ConnectedChanged";
inline constexpr std::string_view kBrowsingDomainsChanged = "com.velmar.conveyd.DomainsChanged";
inline constexpr std::string_view kBrowsingWorkgroupsChanged = "com.velmar.conveyd.WorkgroupsChanged";
inline constexpr std::string_view kBrowsingLessonetChanged = "com.velmar.conveyd.LessonetChanged";

// The last user of a network-auth session has let go of it.
inline constexpr std::string_view kBrowsingNetAuthSessionDone = "com.velmar.conveyd.NetAuthSessionDone";

// Nothing on this device posts these.
inline constexpr std::string_view kBrowsingManagedChanged = "com.velmar.conveyd.ManagedChanged";
inline constexpr std::string_view kBrowsingFilewellPrefsChanged = "com.velmar.conveyd.FilewellPrefsChanged";
