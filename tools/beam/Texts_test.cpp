/*
 * Checks the edges of the size and path texts: where rounding changes the unit or the decimals,
 * and which paths count as inside the home folder.
 */
#include "tools/beam/Texts.h"

#include <gtest/gtest.h>

TEST(Texts, SizesAreRoundedInsideTheirUnit) {
    const std::pair<std::uint64_t, const char*> cases[] = {
        {1, "1 byte"},       {999, "999 bytes"},      {1'500, "1.5 kB"},     {9'960, "10 kB"},
        {999'600, "1.0 MB"}, {734'003'200, "734 MB"}, {UINT64_MAX, "18 EB"},
    };
    for (const auto& [bytes, text] : cases) EXPECT_EQ(sizeText(bytes), text);
}

TEST(Texts, OnlyPathsInTheHomeFolderAreShortened) {
    EXPECT_EQ(pathText("/home/ann/Downloads/a.txt", "/home/ann"), "~/Downloads/a.txt");
    // "anna" begins with "ann" but is another folder, so paths must be compared by their parts.
    EXPECT_EQ(pathText("/home/anna/a.txt", "/home/ann"), "/home/anna/a.txt");
    EXPECT_EQ(pathText("/srv/a.txt", "/"), "/srv/a.txt");
    EXPECT_EQ(pathText("/srv/a.txt", ""), "/srv/a.txt");
}
