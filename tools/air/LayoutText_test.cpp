#include "tools/air/LayoutText.h"

#include <gtest/gtest.h>

TEST(LayoutText, SaysWhatIsUnusualAboutEachDevice) {
    const ether::Layout layout{
        .residents = {{{.id = "W", .name = "Watch", .deviceClass = "watch"}, {{"P", "1"}}, true},
                      {{.id = "P", .name = "Phone", .deviceClass = "phone", .account = "kim"}, {{"W", "1"}}, true},
                      {{.id = "A", .name = "Büro", .deviceClass = "computer", .account = "kim"}},
                      {{.id = "B", .name = "Büro", .deviceClass = "tablet"}},
                      {{.id = "Buds", .name = "Buds", .isThing = true}, {}, true}},
        .distances = {{"P", "W", 40}, {"Buds", "P", 0.3}},
        .cuts = {{"A", "W", ether::ServiceID::link}, {"B"}},
    };
    const std::vector<std::string> lines = {
        "Buds    thing      running   0.3 m from Phone",
        "Büro    computer   stopped   identifier A; signed in as kim; cut from Watch (only link)",
        "Büro    tablet     silent    identifier B; cut off",
        "Phone   phone      running   signed in as kim; paired with Watch (40 m, out of reach); 0.3 m from Buds",
        "Watch   watch      running   paired with Phone (40 m, out of reach); cut from Büro (only link)",
    };
    EXPECT_EQ(describeLayout(layout), lines);
}
