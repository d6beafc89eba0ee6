#pragma once

#include <string_view>

// The daemon's notifications about the device, on the in-process centre. They carry no object, and are posted after the
// state has changed, with no lock held.

// On the main queue.
inline constexpr std::string_view kStatusKeyBagLockStatusChanged = "com.velmar.conveyd.KeyBagLockStatusChanged";
inline constexpr std::string_view kStatusKeyBagFirstUnlock = "com.velmar.conveyd.KeyBagFirstUnlock";
inline constexpr std::string_view kStatusUILockStatusChanged = "com.velmar.conveyd.UILockStatusChanged";
inline constexpr std::string_view kStatusSystemUIChanged = "com.velmar.conveyd.SystemUIChanged";
inline constexpr std::string_view kStatusScreenStateChanged = "com.velmar.conveyd.ScreenStateChanged";
inline constexpr std::string_view kStatusSystemWillSleep = "com.velmar.conveyd.SystemWillSleep";
inline constexpr std::string_view kStatusSystemHasPoweredOn = "com.velmar.conveyd.SystemHasPoweredOn";
inline constexpr std::string_view kStatusWirelessPowerChanged = "com.velmar.conveyd.WirelessPowerChanged";
inline constexpr std::string_view kStatusBluetoothPowerChanged = "com.velmar.conveyd.BluetoothPowerChanged";
inline constexpr std::string_view kStatusWirelessAutoriaChanged = "com.velmar.conveyd.WirelessAutoriaChanged";
inline constexpr std::string_view kStatusFlicketLinkStateChanged = "com.velmar.conveyd.FlicketLinkStateChanged";
inline constexpr std::string_view kStatusMulticastDNSChanged = "com.velmar.conveyd.MulticastDNSChanged";
inline constexpr std::string_view kStatusComputerNameChanged = "com.velmar.conveyd.ComputerNameChanged";
inline constexpr std::string_view kStatusContactsChanged = "com.velmar.conveyd.ContactsChanged";
inline constexpr std::string_view kStatusSIMStateChanged = "com.velmar.conveyd.SIMStateChanged";
inline constexpr std::string_view kStatusPersonalHotspotAllowedChanged =
    "com.velmar.conveyd.PersonalHotspotAllowedChanged";
inline constexpr std::string_view kStatusVelmarIDChanged = "com.velmar.conveyd.VelmarIDChanged";  // an AccountChange
inline constexpr std::string_view kStatusVelmarIDAccountInfoChanged = "com.velmar.conveyd.VelmarIDAccountInfoChanged";

// Likewise, on a computer only.
inline constexpr std::string_view kStatusClamshellStatusChanged = "com.velmar.conveyd.ClamshellStatusChanged";
inline constexpr std::string_view kStatusExternalDisplaysChanged = "com.velmar.conveyd.ExternalDisplaysChanged";

// On the queue of whoever brought the change about.
inline constexpr std::string_view kStatusDiscoverableModeChanged = "com.velmar.conveyd.DiscoverableModeChanged";
inline constexpr std::string_view kStatusFlicketPublished = "com.velmar.conveyd.FlicketPublished";
inline constexpr std::string_view kStatusFilewellFlicketChanged = "com.velmar.conveyd.FilewellFlicketChanged";
inline constexpr std::string_view kStatusLegacyModeChanged = "com.velmar.conveyd.LegacyModeChanged";
inline constexpr std::string_view kStatusLegacyModeSettableChanged = "com.velmar.conveyd.LegacyModeSettableChanged";
inline constexpr std::string_view kStatusPairedWatchLockStateChanged = "com.velmar.conveyd.PairedWatchLockStateChanged";
inline constexpr std::string_view kStatusPairedWatchWristStateChanged =
    "com.velmar.conveyd.PairedWatchWristStateChanged";

// From the hotspot manager, on its queue.
inline constexpr std::string_view kStatusHotspotQTSStateChanged = "com.velmar.conveyd.HotspotQTSStateChanged";

// From the daemon's signal handlers, on the main queue.
inline constexpr std::string_view kStatusDebugInfoRequested = "com.velmar.conveyd.DebugInfoRequested";
inline constexpr std::string_view kStatusResetStateRequested = "com.velmar.conveyd.ResetState";
inline constexpr std::string_view kStatusResetState2 = "com.velmar.conveyd.ResetState2";

// From whoever watches the mounted volumes.
inline constexpr std::string_view kStatusMountPointsChanged = "com.velmar.conveyd.MountPointsChanged";
inline constexpr std::string_view kStatusOptDiscMountPointsChanged = "com.velmar.conveyd.OptDiscMountPointsChanged";
inline constexpr std::string_view kStatusVolumesChanged = "com.velmar.conveyd.VolumesChanged";

// Nothing on this device posts these.
inline constexpr std::string_view kStatusWirelessModeChanged = "com.velmar.conveyd.WirelessModeChanged";
inline constexpr std::string_view kStatusUserPictureChanged = "com.velmar.conveyd.UserPictureChanged";
