#pragma once

#include "vuvidir/nearby/BatteryLevels.h"

// The product that stands for earbuds in the case with a light.
inline constexpr std::uint32_t earbudsWithCaseLight = 0x10000;

// What conveyd tells the cards of headphones and earbuds. A value of the wrong kind counts as absent.
struct AccessoryCardUserInfo {
    static AccessoryCardUserInfo from(const Dictionary& userInfo);

    bool hasCase() const;
    std::uint32_t shownProduct() const;  // `pid`, unless the case is the newer one

    std::optional<Uuid> deviceIdentifier;
    std::optional<std::string> sessionUUID;
    std::string deviceAddress, name;
    std::uint32_t pid = 0, pid2 = 0, headsetStatus = 0;
    std::uint8_t subType = 0, caseVers = 0, caseLEDColor = 0, colorCode = 0;
    BatteryLevels levels;
    bool supportedDevice = false, repairMode = false, autoStart = false;
    std::int32_t repairRSSI = 0;
};
