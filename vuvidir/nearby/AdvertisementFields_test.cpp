#include "vuvidir/nearby/AdvertisementFields.h"

#include <gtest/gtest.h>

#include "vuvidir/nearby/SFDevice.h"

namespace {

TEST(AdvertisementFields, ABadFieldIsAbsentAndSpoilsNoOther) {
    const struct {
        const char *name, *hex, *shown;
    } cases[] = {
        {"numbers are big-endian",
         "35026012"
         "300100",
         "lc=0 pid=24594"},
        {"an unknown number",
         "ff020102"
         "300101",
         "lc=1"},
        {"too long",
         "30020001"
         "010101",
         "ue=1"},
        {"empty",
         "3000"
         "010101",
         "ue=1"},
        {"no flag",
         "010102"
         "020101",
         "uw=1"},
        {"cut off",
         "300101"
         "350460",
         "lc=1"},
        {"a lone byte",
         "300101"
         "35",
         "lc=1"},
        {"twice",
         "300101"
         "300102",
         "lc=1"},
        {"no UTF-8",
         "1002c328"
         "11014d",
         "model=M"},
        {"an escape", "10021b63", ""},
        {"an escape of eight bits", "1002c29b", ""},
        {"a short address", "1b050102030405", ""},
        {"batteries",
         "3e0165"
         "3f01d0"
         "400164",
         "batteryLeft=80+ batteryRight=100"},
    };
    for (const auto& each : cases)
        EXPECT_EQ(adField::show(adField::decode(*fromHex(each.hex))), each.shown) << each.name;
}

TEST(AdvertisementFields, WhatDoesNotFitIsRefused) {
    for (const Dictionary& fields : {Dictionary{{"nope", 1}},
                                     {{"lc", 256}},
                                     {{"lc", -1}},
                                     {{"lc", "1"}},
                                     {{"name", ""}},
                                     {{"name", "a\n"}},
                                     {{"name", std::string(300, 'a')}},
                                     {{"bdAddr", Bytes(5)}}})
        EXPECT_FALSE(adField::encode(fields)) << fields.description();
    EXPECT_EQ(adField::encode({{"name", std::string(65, 'a')}}).error().text,
              "'name' takes 1 to 64 bytes of text in one line");
    for (const char* text : {"101", "128", "+", "x"}) EXPECT_FALSE(adField::parse("battery", text)) << text;

    Dictionary longest;
    for (const adField::Row& row : adField::rows())
        longest.merge(adField::decode([&] {
            Bytes bytes(2 + row.sizeMax, row.kind == adField::Kind::flag ? 1 : 'a');
            bytes[0] = row.number, bytes[1] = row.sizeMax;
            return bytes;
        }()));
    EXPECT_EQ(longest.size(), adField::rows().size());
    EXPECT_FALSE(adField::encode(longest));
}

TEST(AdvertisementFields, ADeviceTakesItsAttributesFromThem) {
    const Dictionary sent{{"problems", std::uint64_t{1} << 63}, {"batteryCase", 128 + 50},  {"batteryLeft", 0},
                          {"publicAddress", Bytes(6, 1)},       {"counterpart", Uuid{{9}}}, {"paired", 1}};
    SFDevice device;
    device.updateWithBLEDevice({.advertisementFields = adField::decode(*adField::encode(sent))});
    EXPECT_EQ(device.problemFlags, std::uint64_t{1} << 63);
    EXPECT_EQ(device.batteryInfo,
              (std::vector<SFBatteryInfo>{{SFBatteryInfo::typeCase, SFBatteryInfo::charging, 0.5},
                                          {SFBatteryInfo::typeLeft, SFBatteryInfo::discharging, 0}}));
    EXPECT_EQ(device.bleDevice.bluetoothAddress(), Bytes(6, 1));
    EXPECT_EQ(device.bleDevice.counterpartIdentifier(), Uuid{{9}});
    EXPECT_FALSE(device.paired);  // whatever it says of itself
}

}  // namespace
