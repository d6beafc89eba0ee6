#include "tools/air/LayoutText.h"

#include <gmock/gmock.h>

TEST(LayoutText, SaysWhatIsUnusualAboutEachDevice) {
    const ether::Layout layout{
        .residents = {{{.id = "W", .name = "Watch", .deviceClass = "watch", .account = "kim"}, {{"P", "1"}}, true},
                      {{.id = "P", .name = "Phone", .deviceClass = "phone", .account = "kim"},
                       {{"W", "1"}},
                       true,
                       "+14155550101"},
                      {{.id = "A", .name = "Büro", .deviceClass = "computer", .account = "kim"}},
                      {{.id = "B", .name = "Büro", .deviceClass = "tablet"}},
                      {{.id = "Buds", .name = "Buds", .isThing = true}, {}, true}},
        .distances = {{"P", "W", 40}, {"Buds", "P", 0.3}},
        .cuts = {{"A", "W", ether::ServiceID::link}, {"B"}},
    };
    const std::vector<std::string> lines = {
        "Buds    thing      running   0.3 m from Phone",
        "Büro    computer   stopped   signed in as kim; cut from Watch (only link)",
        "Büro    tablet     silent    cut off",
        "Phone   phone      running   signed in as kim; number +14155550101; paired with Watch (40 m, out of reach); "
        "0.3 m from Buds",
        "Watch   watch      running   signed in as kim; paired with Phone (40 m, out of reach); cut from Büro "
        "(only link)",
    };
    EXPECT_EQ(describeLayout(layout), lines);
}

TEST(LayoutText, AWholeIdentifierMeansItsDeviceWhateverOthersAreCalled) {
    const std::string lost = "0E0B3A52-7F2C-4D5B-9C52-0F6A3C1D2E4F", decoy = "5B0C7D1E-3A4F-4E6B-8D9C-1A2B3C4D5E6F";
    const ether::Layout layout{.residents = {{{.id = lost, .name = decoy}},
                                             {{.id = decoy, .name = lost}},
                                             {{.id = "Desk", .name = "Spare"}},
                                             {{.id = "D", .name = "Desk"}}}};
    EXPECT_EQ(*layout.resolve(lost), lost);
    EXPECT_EQ(*layout.resolve("5b0c7d1e-3a4f-4e6b-8d9c-1a2b3c4d5e6f"), decoy);
    EXPECT_EQ(*layout.resolve("Desk"), "D") << "nor does an identifier that looks like a name mean its device";
    const std::vector<std::string> lines = describeLayout(layout);
    EXPECT_THAT(lines, testing::Contains(testing::AllOf(testing::StartsWith("'(like a GUID)'"),
                                                        testing::HasSubstr("identifier " + decoy))));
    EXPECT_THAT(lines, testing::Not(testing::Contains(testing::HasSubstr("identifier Desk"))));
}

TEST(LayoutText, WhatADeviceSaysOfItselfIsCutAndQuoted) {
    const std::string letters(3000, 'x'), cut(40, 'x');
    const ether::Layout layout{
        .residents = {
            {{.id = "M", .name = letters, .deviceClass = letters}},
            {{.id = "P", .name = "Tom & Kim", .deviceClass = "phone", .account = "a@x.example,b@x.example"}}}};
    const std::vector<std::string> lines = {
        "'Tom _ Kim'" + std::string(35, ' ') + "phone" + std::string(41, ' ') +
            "stopped   signed in as 'a@x.example,b@x.example'",
        cut + "...   " + cut + "...   silent",
    };
    EXPECT_EQ(describeLayout(layout), lines);
}
