#pragma once

#include <string_view>

// What the messaging daemon and its clients call things.

inline constexpr const char* kCHBDaemonAuthGrantPortName = "com.velmar.parleyd.grant";
inline constexpr const char* kCHBTextAppBundleIdentifier = "com.velmar.Textery";
inline constexpr const char* kCHBVCAppBundleIdentifier = "kCHBVCAppBundleIdentifier";
inline constexpr const char* kCHBACAppBundleIdentifier = "kCHBACAppBundleIdentifier";
inline constexpr const char* messagingDaemonIdentifier = "com.velmar.parleyd";  // and its preference domain

// The only archived class that a request may hold.
inline constexpr std::string_view messageItemClassName = "IMItem";

// Notify names.
inline constexpr const char* kCHBDaemonLaunchedDistNotification = "kCHBDaemonLaunchedDistNotification";
inline constexpr const char* daemonRunningNotifyName = "_IMDaemonRunningNotifyToken";  // 1 while clients are let in

// Notifications inside the daemon.
inline constexpr const char* kCHBDaemonFinishedLaunchingNotification = "kCHBDaemonFinishedLaunchingNotification";
inline constexpr const char* IMDaemonShutdownNotification = "IMDaemonShutdownNotification";          // it may yet go on
inline constexpr const char* IMDaemonWillShutdownNotification = "IMDaemonWillShutdownNotification";  // it ends
inline constexpr const char* IMDManagedPreferencesChangedNotification = "IMDManagedPreferencesChangedNotification";

// Properties of the daemon. The first is volatile, the others are persistent.
inline constexpr const char* kCHBDaemonPropertyDisableIdleTimer = "kCHBDaemonPropertyDisableIdleTimer";
inline constexpr const char* kCHBDaemonPropertyOfflineAtQuit = "kCHBDaemonPropertyOfflineAtQuit";
inline constexpr const char* kCHBDaemonPropertyBlockMicAvailability = "kCHBDaemonPropertyBlockMicAvailability";
inline constexpr const char* kCHBDaemonPropertyBlockCameraAvailability = "kCHBDaemonPropertyBlockCameraAvailability";
inline constexpr const char* kCHBDaemonPropertyBlockQRVAvailability = "kCHBDaemonPropertyBlockQRVAvailability";
inline constexpr const char* kCHBDaemonPropertySoftwareCameraEnabled = "kCHBDaemonPropertySoftwareCameraEnabled";
inline constexpr const char* kCHBDaemonPropertySoftwareMicrophoneEnabled =
    "kCHBDaemonPropertySoftwareMicrophoneEnabled";
inline constexpr const char* kCHBDaemonPropertyNowPlayingFormatString = "kCHBDaemonPropertyNowPlayingFormatString";
