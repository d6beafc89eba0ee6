#pragma once

#include "platform/ui/Style.h"
#include "vuvidir/SFDeviceAssetManager.h"

// The pictures, names and films of other devices and of accessories. On the main queue.

ui::Image CSGDeviceImage(std::uint32_t deviceClassCode, std::uint32_t modelCode, std::uint32_t colorCode);

namespace CSGBluetoothDeviceInfoFlags {
enum : std::uint32_t {
    Pairing = 0x1,     // earbuds: the open case
    Small = 0x2,       // the small variant of an image
    Movies = 0x4,      // look the asset bundle up
    Roomel = 0x8,      // it is a speaker
    Lockup = 0x10,     // the speaker beside this device
    Stereo = 0x20,     // a pair of speakers
    Mixed = 0x40,      // of two colours
    Amber = 0x80,      // product 0x10000: the case's light says that it charges
    Repair = 0x100,    // the repair loop in place of the connect loop
    Charging = 0x200,  // product 0x601B
};
}

// What it lacks is empty.
struct CSGBluetoothDeviceUIInfo {
    std::string imageName;  // or a path in the bundle
    std::optional<ui::Color> tintColor;
    std::string productName, repairInstructions;
    std::string introMoviePath, connectLoopMoviePath, loopMoviePath;
    std::optional<SFDeviceAssetBundle> assetBundle;

    ui::Image image() const { return {.name = imageName, .tint = tintColor}; }
};

// With `Movies` it waits for the asset bundle, for at most 5 s.
CSGBluetoothDeviceUIInfo CSGBluetoothDeviceInfoToUIInfoEx(std::uint32_t productID, std::uint32_t colorCode,
                                                          std::uint32_t flags);
// The rest of it, once the bundle is known.
CSGBluetoothDeviceUIInfo CSGBluetoothDeviceUIInfoWithBundle(std::uint32_t productID, std::uint32_t colorCode,
                                                            std::uint32_t flags,
                                                            std::optional<SFDeviceAssetBundle> bundle);
