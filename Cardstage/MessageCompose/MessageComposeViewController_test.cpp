#include "Cardstage/MessageCompose/MessageComposeViewController.h"

#include "platform/urls/Urls.h"
#include "tests/cards/CardWorld.h"

namespace {

using testing::HasSubstr;
using testing::Not;

constexpr const char* composeCard = "MessageComposeViewController";

struct MessageCompose : testing::Test, CardWorld {
    MessageCompose() : CardWorld(messageComposeCards()) {}

    std::string addFile(const std::string& name) {
        const Path path = phone.device.folder / name;
        *replaceFile(path, asBytes("text"));
        return fileURLForPath(path);
    }
    bool statusBarHidden() { return screen.look().layers.back().info.statusBarHidden; }
};

TEST_F(MessageCompose, ListsWhatCanBeAttachedAndSendsOnce) {
    const Dictionary items{{addFile("Packing list.txt"), Bytes()},
                           {addFile("Cabin.png"), Bytes{1, 2, 3}},
                           {"file:///nowhere/Missing.txt", Bytes{1}},
                           {"no address", Bytes()},
                           {"tel:123", Bytes()},
                           {"https://maps.example/cabin", Bytes()},
                           {"https://weather.example/", Bytes()}};
    const auto alert = raise(composeCard, {{"Recipient", "Ada, Bo"}, {"ItemURLsToData", items}});
    EXPECT_THAT(screen.text(), AllOf(HasSubstr("Packing list.txt"), HasSubstr("Cabin.png"), HasSubstr("maps.example"),
                                     HasSubstr("weather.example"), Not(HasSubstr("Missing")), Not(HasSubstr("tel:"))));
    EXPECT_FALSE(statusBarHidden());
    EXPECT_THAT(phone.device.log->text(),
                AllOf(HasSubstr("Attach 3 bytes of image.png"), HasSubstr("a file of text.plain")));

    *screen.tap("Send");
    EXPECT_TRUE(statusBarHidden());
    world.advance(1s);
    EXPECT_THAT(phone.device.log->text(), HasSubstr("Send to 2 recipients with 4 attachments"));
    EXPECT_EQ(alert->events.back(), "invalidated");
}

TEST_F(MessageCompose, ComesWithoutItsLinkAndSendsToNobody) {
    raise(composeCard, {{"ItemURLsToData", Dictionary{{"tel:123", Bytes()}}}});
    EXPECT_EQ(textOf("recipientsLabel"), "There is nobody to send it to.");
    screen.savePage("empty");
    EXPECT_FALSE(screen.tap("Send"));
    *screen.tap("bodyField");
    *screen.pressReturn();
    *screen.tap("Close");
    EXPECT_THAT(phone.device.log->text(), Not(HasSubstr("Send to")));
}

TEST_F(MessageCompose, CountsWhatItDoesNotList) {
    Dictionary items;
    for (int page = 0; page < 23; ++page) items["https://example.org/" + std::to_string(page)] = Bytes();
    raise(composeCard, {{"Recipient", "Lovelace,Ada"}, {"ItemURLsToData", items}});
    EXPECT_EQ(textOf("moreLabel"), "and 3 more");
    *screen.tap("Send");
    EXPECT_TRUE(phone.device.log->contains("Send to 1 recipients with 23 attachments"));
}

TEST_F(MessageCompose, EveryWayOut) {
    expectEveryWayOut({.className = composeCard,
                       .userInfo = {{"Recipient", "Ada, Bo"}, {"ItemURLsToData", Dictionary{{"https://a.example", 7}}}},
                       .ignored = {WayOut::tapBeside, WayOut::swipe}});
}

}  // namespace
