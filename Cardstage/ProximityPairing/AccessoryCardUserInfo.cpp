/*
 * Turns the loose dictionary that a card is raised with into typed fields, and derives from them
 * which product to show and whether it has a case. Absent numbers become 0 and most absent texts
 * become empty, so a sparse dictionary still gives a usable value.
 */
#include "Cardstage/ProximityPairing/AccessoryCardUserInfo.h"

#include "platform/metrics/Metrics.h"
#include "platform/values/RecordFields.h"
#include "vuvidir/HeadphoneProducts.h"

AccessoryCardUserInfo AccessoryCardUserInfo::from(const Dictionary& userInfo) {
    const auto isSet = [&](std::string_view key) { return userInfo.get(key, 0.0) != 0; };
    const auto number = [&](std::string_view key) { return metrics::clampTo<std::uint32_t>(userInfo.get(key, 0.0)); };
    // Clamping keeps an oversized number at the limit of its field: 300 becomes 255 instead of
    // wrapping to 44.
    const auto byte = [&](std::string_view key) { return metrics::clampTo<std::uint8_t>(userInfo.get(key, 0.0)); };
    return {.deviceIdentifier = Uuid::parse(userInfo.get("deviceIdentifier", "")),
            .sessionUUID = userInfo.at("sessionUUID").to<std::string>(),
            .deviceAddress = userInfo.get("deviceAddress", ""),
            .name = userInfo.get("name", ""),
            .pid = number("pid"),
            .pid2 = number("pid2"),
            .headsetStatus = number("headsetStatus"),
            .subType = byte("subType"),
            .caseVers = byte("caseVers"),
            .caseLEDColor = byte("caseLEDColor"),
            .colorCode = byte("colorCode"),
            .levels = recordFields::decode<BatteryLevels>(userInfo),
            .supportedDevice = isSet("supportedDevice"),
            .repairMode = isSet("repairMode"),
            .autoStart = isSet("autoStart"),
            .repairRSSI = metrics::clampTo<std::int32_t>(userInfo.get("repairRSSI", 0.0))};
}

bool AccessoryCardUserInfo::hasCase() const {
    const SFHeadphoneProduct* product = headphones::productWithID(pid);
    return pid == earbudsWithCaseLight || (product && product->isEarbuds);
}

std::uint32_t AccessoryCardUserInfo::shownProduct() const {
    // Other products keep their own picture whatever the case says: 0x6013 with caseVers 1 stays
    // 0x6013, while the first and second earbuds become 0x10000.
    const bool fitsNewerCase = pid == headphones::firstEarbuds || pid == headphones::secondEarbuds;
    return caseVers == 1 && fitsNewerCase ? earbudsWithCaseLight : pid;
}
