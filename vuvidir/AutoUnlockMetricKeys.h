#pragma once

#include <string_view>

// The keys of the dictionary that describes an unlock attempt.

// True: the attempt is not reported.
inline constexpr std::string_view SDAutoUnlockBypassMetricLogKey = "SDAutoUnlockBypassMetricLog";

// Texts.
inline constexpr std::string_view SDAutoUnlockManagerMetricDeviceIDKey = "DeviceID";
inline constexpr std::string_view SDAutoUnlockManagerMetricErrorStringKey = "ErrorString";
inline constexpr std::string_view SDAutoUnlockManagerMetricKeyDeviceModelKey = "KeyDeviceModel";
inline constexpr std::string_view SDAutoUnlockManagerMetricProxyDeviceModelKey = "ProxyDeviceModel";
inline constexpr std::string_view SDAutoUnlockManagerMetricErrorDomainKey = "ErrorDomain";
inline constexpr std::string_view SDAutoUnlockManagerMetricCuffinBuildVersionKey = "CuffinBuildVersion";
inline constexpr std::string_view SDAutoUnlockManagerMetricWrivosVersionKey = "WrivosVersion";

// Booleans.
inline constexpr std::string_view SDAutoUnlockManagerMetricUsingProxyDeviceKey = "UsingProxyDevice";
inline constexpr std::string_view SDAutoUnlockManagerMetricSuccessKey = "Success";
inline constexpr std::string_view SDAutoUnlockManagerMetricWithinRangeKey = "WithinRange";
inline constexpr std::string_view SDAutoUnlockManagerMetricUsingToolKey = "UsingTool";

// Durations in seconds.
inline constexpr std::string_view SDAutoUnlockManagerMetricBluetoothKeyDeviceDiscoveryKey =
    "BluetoothKeyDeviceDiscovery";
inline constexpr std::string_view SDAutoUnlockManagerMetricBluetoothProxyDeviceDiscoveryKey =
    "BluetoothProxyDeviceDiscovery";
inline constexpr std::string_view SDAutoUnlockManagerMetricBluetoothProxyConnectionKey = "BluetoothProxyConnection";
inline constexpr std::string_view SDAutoUnlockManagerMetricBluetoothKeyConnectionKey = "BluetoothKeyConnection";
inline constexpr std::string_view SDAutoUnlockManagerMetricBluetoothZPLKExchangeKey = "BluetoothZPLKExchange";
inline constexpr std::string_view SDAutoUnlockManagerMetricBluetoothKeyRequestExchangeKey =
    "BluetoothKeyRequestExchange";
inline constexpr std::string_view SDAutoUnlockManagerMetricBluetoothTokenExchangeKey = "BluetoothTokenExchange";
inline constexpr std::string_view SDAutoUnlockManagerMetricZPLKBringUpKey = "ZPLKBringUp";
inline constexpr std::string_view SDAutoUnlockManagerMetricZPLKPeerFoundKey = "ZPLKPeerFound";
inline constexpr std::string_view SDAutoUnlockManagerMetricZPLKRangingKey = "ZPLKRanging";
inline constexpr std::string_view SDAutoUnlockManagerMetricDisplayWaitKey = "DisplayWait";
inline constexpr std::string_view SDAutoUnlockManagerMetricClamshellWaitKey = "ClamshellWait";
inline constexpr std::string_view SDAutoUnlockManagerMetricBluetoothConfirmationKey = "BluetoothConfirmation";
inline constexpr std::string_view SDAutoUnlockManagerMetricTimeKey = "Time";
inline constexpr std::string_view SDAutoUnlockManagerMetricCancelTimeKey = "CancelTime";

// Metres.
inline constexpr std::string_view SDAutoUnlockManagerMetricDistanceKey = "Distance";

// Whole numbers.
inline constexpr std::string_view SDAutoUnlockManagerMetricErrorTypeKey = "ErrorType";
inline constexpr std::string_view SDAutoUnlockManagerMetricErrorCodeKey = "ErrorCode";
inline constexpr std::string_view SDAutoUnlockManagerMetricKeyDeviceRSSIKey = "KeyDeviceRSSI";
inline constexpr std::string_view SDAutoUnlockManagerMetricProxyDeviceRSSIKey = "ProxyDeviceRSSI";
inline constexpr std::string_view SDAutoUnlockManagerMetricConnectedBluetoothDevicesKey = "ConnectedBluetoothDevices";
inline constexpr std::string_view SDAutoUnlockManagerMetricLastSleepTypeKey = "LastSleepType";
inline constexpr std::string_view SDAutoUnlockManagerMetricCancelReasonKey = "CancelReason";
inline constexpr std::string_view SDAutoUnlockManagerMetricAttemptTypeKey = "AttemptType";

// An array with a dictionary for each result of the ranging.
inline constexpr std::string_view SDAutoUnlockManagerMetricWiFiResultsKey = "WiFiResults";

// Whole seconds.
inline constexpr std::string_view SDAutoUnlockManagerMetricTimeSinceLastWakeKey = "TimeSinceLastWake";
