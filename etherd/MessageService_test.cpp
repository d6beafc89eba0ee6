#include <gtest/gtest.h>

#include "tests/neighbourhood/TestCorrespondent.h"
#include "tests/neighbourhood/TestNeighbourhood.h"

namespace {

using enum TestCorrespondent::Event::Kind;
using Texts = std::vector<std::string>;

// What Cem has sent to Ann while her devices come and go.
struct NewDevices : testing::Test, TestNeighbourhood {
    void write(const Texts& texts, const std::string& to = "ann@example.com") {
        for (const std::string& text : texts) ASSERT_TRUE(cem.send(text, {to}, {}, cem.openTopic));
        ASSERT_EQ(cem.take(report), Texts(texts.size(), "sent"));
    }
    Texts heardBy(TestDevice& device) {
        const auto [correspondent, isNew] = correspondents_.try_emplace(&device, device);
        if (isNew) correspondent->second.program.start();  // what has come already wakes nobody any more
        world.advance(1s);
        return correspondent->second.take(message);
    }

    TestDevice &cemsPhone = addDevice("Cem", {.account = "cem@example.com"}),
               &lost = addDevice("Ann's", {.account = "ann@example.com"});
    TestCorrespondent cem{cemsPhone};

private:
    std::map<const TestDevice*, TestCorrespondent> correspondents_;
};

TEST_F(NewDevices, HaveWhatNoneOfThePersonsDevicesHasHad) {
    const std::pair<const char*, Task> courses[] = {
        {"the lost one stays listed", [] {}},
        {"it is forgotten", [this] { forget(lost); }},
        {"etherd is killed", [this] { ether.kill(); }},
        {"it is forgotten, and etherd is killed", [this] { forget(lost), ether.kill(); }},
        {"the sender is forgotten", [this] { cemsPhone.stop(), forget(cemsPhone), cemsPhone.reboot(); }},
    };
    for (const auto& [name, happens] : courses) {
        SCOPED_TRACE(name);
        lost.reboot();
        EXPECT_EQ(heardBy(lost), Texts{});
        lost.stop();
        write({"one", "two"});
        happens();
        world.advance(40 * 24h);
        TestDevice& successor = addDevice(std::string("New since ") + name, {.account = "ann@example.com"});
        EXPECT_EQ(heardBy(successor), (Texts{"one", "two"}));
        TestDevice& another = addDevice(std::string("Later than ") + name, {.account = "ann@example.com"});
        EXPECT_EQ(heardBy(another), Texts{});
        lost.reboot();
        const bool wasForgotten = std::string_view(name).starts_with("it is forgotten");
        EXPECT_EQ(heardBy(lost), wasForgotten ? Texts{} : (Texts{"one", "two"})) << "found again";
        for (TestDevice* device : {&successor, &another}) {
            device->stop();
            forget(*device);
        }
    }
}

TEST_F(NewDevices, HaveNothingThatAnotherOfThePersonHasHad) {
    TestDevice& desk = addDevice("Ann's desk", {.account = "ann@example.com"});
    EXPECT_EQ(heardBy(desk), Texts{});
    lost.stop();
    write({"read at the desk"});
    EXPECT_EQ(heardBy(desk), Texts{"read at the desk"});
    desk.stop();
    write({"read nowhere"});
    ether.kill();
    forget(desk);
    EXPECT_EQ(heardBy(addDevice("Ann's tablet", {.account = "ann@example.com"})), Texts{"read nowhere"});
    EXPECT_EQ(heardBy(addDevice("Bob's", {.account = "bob@example.com"})), Texts{});
}

TEST_F(NewDevices, HaveWhatAnEarlierVersionHasKeptForThem) {
    TestDevice& desk = addDevice("Ann's desk", {.account = "ann@example.com"});
    EXPECT_EQ(heardBy(desk), Texts{});
    lost.stop();
    write({"read at the desk"});
    desk.stop();
    write({"read nowhere"});
    changeLetters([](const ether::Spool& spool, ether::Spool::Changes& asEarlier) {
        for (const auto& [serial, letter] : spool.letters()) {
            asEarlier.replace(letter);
            asEarlier.replaced.back().isUnclaimed = false;
        }
    });
    ASSERT_TRUE(sql::Database::open(ether.stateFolder / "messages.sqlite", {})->run("DELETE FROM remembered"));
    world.advance(1min);
    EXPECT_EQ(heardBy(addDevice("Ann's new one", {.account = "ann@example.com"})), Texts{"read nowhere"});
}

TEST_F(NewDevices, OfTheSenderHaveNoCopyOfWhatHeSent) {
    TestDevice& desk = addDevice("Cem's desk", {.account = "cem@example.com"});
    EXPECT_EQ(heardBy(desk), Texts{});
    desk.stop();
    write({"a copy"}, "cem@example.com");
    EXPECT_EQ(heardBy(addDevice("Cem's tablet", {.account = "cem@example.com"})), Texts{});
    desk.reboot();
    EXPECT_EQ(heardBy(desk), Texts{"a copy"});
}

}  // namespace
