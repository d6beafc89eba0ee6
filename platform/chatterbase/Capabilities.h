#pragma once

#include <cstdint>
#include <string>

// What a listener may ask for, and which broadcasts it gets. A listener passes a mask with any one of its bits.
using Capabilities = std::uint32_t;

inline constexpr Capabilities kCHBListenerCapChats = 1 << 0;
inline constexpr Capabilities kCHBListenerCapSendMessages = 1 << 1;
inline constexpr Capabilities kCHBListenerCapChatCountsObserver = 1 << 2;
inline constexpr Capabilities kCHBListenerCapDatabaseUpdateObserver = 1 << 3;
inline constexpr Capabilities kCHBListenerCapOnDemandChatRegistry = 1 << 4;
inline constexpr Capabilities kCHBListenerCapTruncatedChatRegistry = 1 << 5;
inline constexpr Capabilities kCHBListenerCapSkipLastMessageLoad = 1 << 6;
inline constexpr Capabilities kCHBListenerCapFileTransfers = 1 << 7;
inline constexpr Capabilities kCHBListenerCapOneTimeCode = 1 << 8;
inline constexpr Capabilities kCHBListenerCapManageStatus = 1 << 9;
inline constexpr Capabilities kCHBListenerCapAccounts = 1 << 10;
inline constexpr Capabilities kCHBListenerCapBuddyList = 1 << 11;
inline constexpr Capabilities kCHBListenerCapMessageHistory = 1 << 12;
inline constexpr Capabilities kCHBListenerCapModifyReadState = 1 << 13;
inline constexpr Capabilities kCHBListenerCapVCInvitations = 1 << 14;
inline constexpr Capabilities kCHBListenerCapAVObserver = 1 << 15;
inline constexpr Capabilities kCHBListenerCapVelmarVC = 1 << 16;
inline constexpr Capabilities kCHBListenerCapVelmarAC = 1 << 17;
inline constexpr Capabilities kCHBListenerCapVelmarLegacyVC = 1 << 18;

// Whoever holds one of these counts when the daemon asks whether there is, or can be, a conference.
inline constexpr Capabilities callListenerCapabilities = kCHBListenerCapVCInvitations | kCHBListenerCapAVObserver |
                                                         kCHBListenerCapVelmarVC | kCHBListenerCapVelmarAC |
                                                         kCHBListenerCapVelmarLegacyVC;

std::string IMStringFromCHBListenerCapabilities(Capabilities mask);  // "Chats, SendMessages", or "None"

// What a call app can do just now. Further bits are the apps' own.
using CallCapabilities = std::uint64_t;

namespace callCapability {
inline constexpr CallCapabilities conferenceActive = 1 << 16, camera = 1 << 18, microphone = 1 << 19,
                                  available = 1 << 20;
}

std::string IMStringFromCallCapabilities(CallCapabilities mask);
