/*
 * Checks the material name that a model identifier and a material code give together: code 7 is
 * stainless steel for Watch1,2 but ceramic for Watch10,1, and Watch2,1 gives aluminium even with
 * an empty code.
 */
#include "Daemon/auto-unlock/WatchDescriptions.h"

#include <gtest/gtest.h>

namespace {

TEST(WatchDescriptions, TheMaterialHangsOnTheGeneration) {
    const struct {
        const char *model, *code, *material;
    } cases[] = {{"Watch1,2", "7", "Stainless Steel"}, {"Watch1,2", "#9", "Rose Gold"},
                 {"Watch1,2", "6", "Aluminium"},       {"Watch10,1", "7", "Ceramic"},
                 {"Watch1", "7", "Ceramic"},           {"Band1,1", "12", "Stainless Steel"},
                 {"Watch2,1", "13", "Aluminium"},      {"Watch2,1", "", "Aluminium"}};
    for (const auto& each : cases)
        EXPECT_EQ(SDAutoUnlockMaterialStringForWatchModelID(each.model, each.code), each.material) << each.model;
}

}  // namespace
