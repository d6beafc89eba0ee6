#pragma once

#include "platform/notices/NotificationCenter.h"
#include "vuvidir/nearby/SFBLEDevice.h"

// What the nearby agent posts inside conveyd, on its queue and with no lock held. A handler may call the agent.

// For each auto-unlock frame, from anybody.
inline constexpr std::string_view SDNearbyAgentNotificationUnlockBLEDataReceived =
    "SDNearbyAgentNotificationUnlockBLEDataReceived";
inline constexpr std::string_view SDNearbyAgentNotificationInfoKeyBLEDevice =
    "SDNearbyAgentNotificationInfoKeyBLEDevice";
inline constexpr std::string_view SDNearbyAgentNotificationInfoKeyBLEData = "SDNearbyAgentNotificationInfoKeyBLEData";

// On both sides, once for each link. The second comes after the link's last frame.
inline constexpr std::string_view SFBluetoothNotificationNameConnected = "SFBluetoothNotificationNameConnected";
inline constexpr std::string_view SFBluetoothNotificationNameDisconnected = "SFBluetoothNotificationNameDisconnected";
inline constexpr std::string_view SFBluetoothNotificationKeyPeerDevice = "SFBluetoothNotificationKeyPeerDevice";
// Of a connection, in seconds: when it was asked for, counted from the reference date, and how long it took.
inline constexpr std::string_view SFBluetoothNotificationKeyConnectStart = "SFBluetoothNotificationKeyConnectStart";
inline constexpr std::string_view SFBluetoothNotificationKeyConnectTime = "SFBluetoothNotificationKeyConnectTime";

// The device under one of the two keys that name one.
std::optional<SFBLEDevice> bleDeviceIn(const Notification& notification, std::string_view key);
