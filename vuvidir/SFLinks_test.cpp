/*
 * Checks that a link counts only with an app's own host or scheme, and that a phone number keeps
 * just its dialling characters.
 */
#include "vuvidir/SFLinks.h"

#include <gtest/gtest.h>

namespace {

TEST(SFLinks, OnlyAnAppsOwnHostAndSchemeCount) {
    for (const char* url : {"https://penmere.velmar.com/document/7#A%20B", "PENMERE://document/7?x#A%20B"}) {
        EXPECT_EQ(SFWorkletLinkToAppName(url), "penmere") << url;
        EXPECT_EQ(SFWorkletLinkToDocumentName(url), "A B") << url;
    }
    // The app's host is here only the start of a longer host or a user name, or the section is
    // empty or another one.
    for (const char* url : {"", "https://penmere.velmar.com.example.org/document/7", "https://penmere.velmar.com/",
                            "https://penmere.velmar.com@example.org/document/7", "https://slidewell.velmar.com/live/7"})
        EXPECT_FALSE(SFIsWorkletLink(url)) << url;
    // No mark, nothing after it, half an escape, and a byte that is not UTF-8: each means no file
    // name.
    for (const char* name : {"", "#", "#%", "#%ff"})
        EXPECT_FALSE(SFSharedNimbrelDocumentsLinkToFileName("https://share.velmar.com/penmere/7" + std::string(name)));
    EXPECT_EQ(SFTrovelStoreLinkType("https://music.velmar.com/album/7"), SFTrovelStoreLinkKind::music);
    EXPECT_EQ(SFTrovelStoreLinkType("https://example.org/album/7"), SFTrovelStoreLinkKind::other);
}

TEST(SFLinks, APhoneNumberLosesWhatIsNotDialled) {
    EXPECT_EQ(SFFormattedPhoneNumber("tel://+1-800-555-0100"), "+1 (800) 555-0100");
    EXPECT_EQ(SFFormattedPhoneNumber("tel:%2B49%2030%201234;ext=5"), "+49301234");
    EXPECT_EQ(SFFormattedPhoneNumber("tel:%"), "");
}

}  // namespace
