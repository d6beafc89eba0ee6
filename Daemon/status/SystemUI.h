/*
 * Gives each visible part of the system one bit in an unscoped enum, so flags combine and test as
 * plain 32-bit numbers.
 */
#pragma once

#include <cstdint>

// The bits of SDStatusMonitor::systemUIFlags(): what the system shows just now.
namespace systemUI {
enum Flag : std::uint32_t {
    quickPanel = 0x1,
    lockScreen = 0x2,
    notificationCenter = 0x4,
    voiceAssistant = 0x8,
    homeScreen = 0x10,
    appSwitcher = 0x20,
    // The bit 0x40, between appSwitcher and search, has no name here.
    search = 0x80,
    nowPlaying = 0x100,
    inCarScreen = 0x200,
    login = 0x400,
    passcode = 0x800,
    todayView = 0x1000,
    lockScreenNavigation = 0x2000,
    voiceControlAlert = 0x4000,
    cardstage = 0x8000,
    camera = 0x10000,
    inCall = 0x20000,
    authentication = 0x40000,
};
}
