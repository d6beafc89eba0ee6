#include "Cardstage/PlazettaActivation/PlazettaActivationMainController.h"

#include "platform/apps/SystemWorkspace.h"
#include "platform/passes/PaymentFacts.h"
#include "tests/cards/CardWorld.h"

namespace {

using testing::ElementsAre;

constexpr const char* activationCard = "PlazettaActivationMainController";
constexpr const char* rightCode = "K7Q2-right";

struct WalletLinks final : SystemWorkspace {
    void openURLWithOptions(const std::string& url, OpenOptions options, std::function<void(Error)>) override {
        EXPECT_TRUE(options.promptUnlock);
        opened.push_back(url);
    }

    std::vector<std::string> opened;
};

struct CardActivation : testing::Test, CardWorld {
    CardActivation() : CardWorld(cardActivationCards()) { phone.device.publishInEachProgram<Workspace>(links); }

    void issue() {
        phone.app.run([] { *issuePhysicalCard(Device::current(), "Ada Lovelace", rightCode); });
    }
    void press(const char* button) {
        *screen.tap(button);
        world.advance(1500ms);
    }

    const std::shared_ptr<WalletLinks> links = std::make_shared<WalletLinks>();
};

TEST_F(CardActivation, DoneWaitsForTheFilmAndLeadsToTheWallet) {
    issue();
    const auto alert = raise(activationCard, {{"activationCode", rightCode}});
    EXPECT_EQ(screen.element("cardView").properties.get("plate", ""), "Ada Lovelace");
    EXPECT_EQ(screen.element("cardView").properties.get("plateFrom", 0), 49);
    *screen.tap("Activate");
    screen.savePage("activating");
    std::ignore = screen.tapBeside();
    world.advance(2100ms);
    EXPECT_EQ(screen.topPage(), "Start");
    world.advance(100ms);
    EXPECT_EQ(screen.topPage(), "Done");

    *screen.tap("Done");
    EXPECT_THAT(links->opened, ElementsAre());
    world.advance(1s);
    EXPECT_TRUE(alert->hasEnded());
    EXPECT_THAT(links->opened, ElementsAre("wallet://credit/locationRequest"));
    EXPECT_THAT(phone.device.log->text(), testing::Not(testing::HasSubstr(rightCode)));

    raise(activationCard, {{"activationCode", rightCode}});
    EXPECT_EQ(screen.topPage(), "AlreadyActivated");
    press("Contact Support");
    EXPECT_EQ(links->opened.back(), "wallet://credit/details");
}

TEST_F(CardActivation, AFailureSaysWhy) {
    const struct {
        const char* code;
        std::int64_t issuerSays;
        const char* text;
    } cases[] = {
        {"wrong", 0, "does not belong to your card"},
        {rightCode, 5, "has not been shipped"},
        {rightCode, 6, "is not available"},
        {rightCode, 42, "is not available"},
    };
    issue();
    for (const auto& each : cases) {
        phone.device.setFact(facts::cardActivationResult, each.issuerSays);
        const auto alert = raise(activationCard, {{"activationCode", each.code}});
        world.advance(5s);
        EXPECT_EQ(screen.topPage(), "Start");
        press("Activate");
        EXPECT_THAT(textOf("subheadLabel"), testing::HasSubstr(each.text));
        press("OK");
        EXPECT_TRUE(alert->hasEnded());
    }
    EXPECT_THAT(links->opened, ElementsAre());
}

TEST_F(CardActivation, TryAgainNeedsNoFurtherTap) {
    issue();
    phone.device.setFact(facts::cardActivationResult, 4);
    raise(activationCard, {{"activationCode", rightCode}});
    press("Activate");
    ASSERT_TRUE(waitFor("NoConnectivity"));
    press("Try Again");
    ASSERT_TRUE(waitFor("NoConnectivity", 2s));
    phone.device.setFact(facts::cardActivationResult, 0);
    press("Try Again");
    EXPECT_TRUE(waitFor("Your card is ready", 2s));
}

TEST_F(CardActivation, AForcedFailureSucceedsAtTheSecondTry) {
    raise(activationCard, {{"testParams", "1"}, {"physicalCard", 1}, {"activationResult", 4}});
    press("Activate");
    ASSERT_TRUE(waitFor("NoConnectivity"));
    *screen.tap("Try Again");
    world.advance(900ms);
    EXPECT_EQ(screen.topPage(), "Start");
    EXPECT_TRUE(waitFor("Your card is ready", 2s));
}

TEST_F(CardActivation, TheCardsStateChoosesTheFirstPage) {
    const auto firstPage = [&](Dictionary userInfo) {
        const auto alert = raise(activationCard, std::move(userInfo));
        const std::string page = alert->hasEnded() ? "ended" : screen.topPage();
        *screen.pressHomeButton();
        world.advance(1s);
        return page;
    };
    raise(activationCard);
    EXPECT_EQ(screen.topPage(), "NoCard");
    press("Order a Card");
    EXPECT_THAT(links->opened, ElementsAre("wallet://credit/details"));
    EXPECT_EQ(firstPage({{"testParams", "1"}}), "ended");

    issue();
    EXPECT_EQ(firstPage({{"physicalCard", 3}}), "AlreadyActivated");
    EXPECT_EQ(firstPage({{"physicalCard", 0}}), "ended");
    EXPECT_EQ(firstPage({{"physicalCard", 5}}), "ended");
    EXPECT_EQ(firstPage({{"testParams", "0x100000001"}}), "NoCard");
    EXPECT_EQ(firstPage({{"testParams", "0x100000000"}}), "Start");
}

TEST_F(CardActivation, EveryWayOut) {
    issue();
    const Dictionary userInfo{{"activationCode", "wrong"}, {"physicalCard", 1}, {"activationResult", 4}};
    expectEveryWayOut({activationCard, userInfo});
    expectEveryWayOut({activationCard, userInfo, [&] { *screen.tap("Activate"); }, {WayOut::tapBeside, WayOut::swipe}});
    expectEveryWayOut({activationCard, {{"physicalCard", 2}}, [] {}, {WayOut::closeButton, WayOut::tapBeside}});
}

}  // namespace
