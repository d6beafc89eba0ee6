/*
 * Tests the card that opens from a transaction's notification, and how its answers to fraud
 * questions reach the bank and the wallet app. The fixture stores a transaction, posts the
 * notification that refers to it, opens the newest one and turns the card's layout into a line of
 * text. Tests then tap answers while the bank is up, slow or failing, and check the stored answer,
 * the notifications left and the page in front. The last test replaces the look-up service in
 * order to choose which reply comes first.
 */
#include "platform/passes/WalletLink.h"
#include "platform/passes/WalletPaymentService.h"
#include "platform/usernotes/UserNotificationCenter.h"
#include "platform/values/Text.h"
#include "tests/wallet/WalletWorld.h"

namespace {

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;
using T = WalletPaymentTransaction;
using Kind = WalletPass::Kind;

struct Tallynote : testing::Test, WalletWorld {
    // The center speaks for the wallet's bundle identifier although another program owns it, so it
    // is used inside that program's run. Settling lets the notification arrive before the caller
    // looks for it.
    void post(const std::string& identifier, Dictionary userInfo) {
        const NotificationContent content{.title = "Bank",
                                          .categoryIdentifier = WalletTransactionNotificationCategory,
                                          .userInfo = userInfo,
                                          .threadIdentifier = "card"};
        screen.requester().run([&] { center->addNotificationRequest({identifier, content}); });
        world.settle();
    }

    // The transaction is stored before it is announced, because the notification carries little
    // more than identifiers and the card has to look up the rest. Identifiers count up from 1 in
    // each test, which is what calls such as answerTo("1") rely on.
    void pay(T transaction) {
        transaction.identifier = std::to_string(++payments);
        transaction.currencyCode = "USD";
        if (transaction.passUniqueID.empty()) transaction.passUniqueID = credit;
        phone.run([&] { *WalletStore().addTransaction(transaction); });
        Dictionary userInfo{{"transaction", transaction.identifier}, {"pass", transaction.passUniqueID}};
        // Present only with a question, and taken from the first one even if there are more.
        if (!transaction.questions.empty()) userInfo["questionType"] = transaction.questions[0].type;
        post(transaction.identifier, userInfo);
    }

    void openNewest() {
        // The list is in order of arrival, so the newest is at its end.
        const auto number = screen.notifications().back().get("number", std::uint64_t{0});
        ASSERT_TRUE(screen.perform([&](auto& home, auto done) { home.openNotification(number, done); }));
    }

    // Each view with the room above it, and then the room at the end. The date's text is the time zone's.
    std::string card() {
        const screen::Element container = screen.element("containerView");
        const auto frame = [](const screen::Element& view, const char* key) {
            return view.properties.get("frame", Dictionary()).get(key, 0.0);
        };
        std::string text;
        double y = 0;
        for (const screen::Element& view : container.children) {
            // A hidden view adds no text and does not move y, so the next gap is measured from the
            // last visible view.
            if (view.is(screen::keys::hidden)) continue;
            // A view without words, and the date, whose words vary, appear under the name of their
            // first outlet.
            const bool hasWords = !view.text().empty() && view.outlets[0] != "dateLabel";
            // The number is the gap between the bottom of the view before and the top of this one.
            // In "10 [Kiosk] 3 [dateLabel] 23" there are 10 above the name, 3 between the two and
            // 23 below the date.
            text += formatText("%.0f [%s] ", frame(view, "y") - y, hasWords ? view.text() : view.outlets[0]);
            y = frame(view, "y") + frame(view, "height");
        }
        // An empty result means that no view was visible, whatever height the container has.
        return text.empty() ? "" : text + formatText("%.0f", frame(container, "height") - y);
    }

    // Needs a stored transaction with at least one question, and gives an empty text until an
    // answer has been stored.
    std::string answerTo(const std::string& identifier) {
        return phone.run([&] { return WalletStore().transactionWithIdentifier(identifier)->questions[0].answer; });
    }

    int payments = 0;
    const std::string credit = addCard("Everyday", Kind::credit), peer = addCard("Cash", Kind::peer, "100"),
                      tram = addCard("Tram", Kind::transit, "9");
    UserNotificationCenter* const center = screen.requester()
                                               .keep(screen.requester().run([] {
                                                   return std::make_unique<UserNotificationCenter>(
                                                       WalletAppBundleIdentifier, Program::current().mainQueue);
                                               }))
                                               .get();
};

TEST_F(Tallynote, ShowsWhatTheTransactionHas) {
    struct Case {
        T transaction;
        std::string card;
    };
    // The location is what lets a map appear; a later case has a location but no place name, and
    // expects no map.
    const WalletPlace shop{"Shop", "1 High Street", WalletLocation{}};
    // The 23 after the date is either the room at the end of the card or the gap above the bottom
    // rule, which is why the longer cases simply continue after it.
    const std::string map = "0 [mapHairline] ", date = "3 [dateLabel] 23";
    // The cases share their cards, so their order matters. The top-up makes 100 + 1 = $101.00, the
    // ride makes 9 - 2 = $7.00, and the ride without an amount after it shows those $7.00 as the
    // current balance. A subtotal is shown in place of the amount, $4.50 and not $5.00. A funding
    // source that is not known leaves the subtitle without words, and a name of 300 letters is cut
    // to 66 and an ellipsis.
    const Case cases[] = {
        {{.passUniqueID = tram, .merchantName = "Kiosk"}, "10 [Kiosk] " + date},
        {{.amount = "5",
          .subtotalAmount = "4.5",
          .merchantName = "Shop",
          .merchantProvidedDescription = "Milk",
          .merchantPlace = shop},
         "0 [Shop] " + map + "10 [$4.50] 3 [Everyday] 3 [Shop] 3 [Milk] " + date},
        {{.subtotalAmount = "4", .merchantName = "Shop", .merchantPlace = {.location = WalletLocation{}}},
         "10 [Everyday] 3 [Shop] " + date},
        {{.status = T::Status::declined,
          .amount = "0",
          .merchantName = "Shop",
          .merchantProvidedDescription = "Milk",
          .transactionDeclinedReason = T::DeclinedReason::cardLocked},
         "10 [Everyday] 3 [Declined – Shop] 3 [The card is locked.] " + date},
        {{.status = T::Status::refunded, .transactionDeclinedReason = T::DeclinedReason::cardLocked},
         "10 [Everyday] 3 [Refunded] " + date},
        {{.type = T::Type::withdrawal, .secondaryFundingSourceType = T::FundingSource::debitCard},
         "10 [Everyday] 3 [Sent to your debit card] " + date},
        {{.type = T::Type::withdrawal, .merchantName = "Bank", .secondaryFundingSourceType = T::FundingSource{3}},
         "10 [Everyday] 3 [subtitleLabel] " + date},
        {{.type = T::Type::adjustment}, "10 [Everyday] 3 [Balance adjusted] " + date},
        {{.type = T::Type::transit}, "10 [Everyday] 3 [No charge] " + date},
        {{.passUniqueID = peer, .type = T::Type::topUp, .amount = "1"},
         "10 [+$1.00] 3 [Money added] " + date + " [bottomRule] 16 [Balance: $101.00] 16"},
        {{.passUniqueID = tram,
          .type = T::Type::transit,
          .amount = "2",
          .startStation = {"Mill"},
          .endStation = {"Zoo", "", WalletLocation{}}},
         "0 [Zoo] " + map + "10 [$2.00] 3 [Mill to Zoo] " + date + " [bottomRule] 16 [Balance: $7.00] 16"},
        {{.passUniqueID = tram, .type = T::Type::transit}, "10 [$7.00] 3 [Current balance] 23"},
        {{.passUniqueID = tram, .merchantName = std::string(300, 'x')}, "10 [" + std::string(66, 'x') + "…] " + date},
    };
    for (const Case& each : cases) {
        pay(each.transaction);
        openNewest();
        EXPECT_EQ(card(), each.card);
    }
}

TEST_F(Tallynote, DeclinedIsRedButGreenInChina) {
    // The second country is in small letters, so the comparison must not depend on case.
    for (const auto& [country, color] : {std::pair("US", "red"), {"cn", "green"}}) {
        phone.setFact(facts::country, country);
        pay({.status = T::Status::declined});
        openNewest();
        EXPECT_EQ(screen.element("subtitleLabel").properties.at("color"), color);
    }
}

TEST_F(Tallynote, OffersTheAllowedAnswersInTheirOrderAndOnlyForFraud) {
    pay({.questions = {{2, {"no", "maybe", "yes"}}}});
    openNewest();
    const std::string text = screen.text();
    EXPECT_LT(text.find("No, report a problem"), text.find("Yes, that was me"));
    // Needed besides the comparison above, which would also hold if this text were missing,
    // because find then returns the largest position.
    EXPECT_THAT(text, HasSubstr("Yes, that was me"));
    // Questions of types 1 and 2 are offered in these tests; type 3 is not, even though it allows
    // a yes.
    pay({.questions = {{3, {"yes"}}}});
    openNewest();
    EXPECT_THAT(screen.text(), Not(HasSubstr("Yes, that was me")));
}

TEST_F(Tallynote, AnAnswerIsAboutTheFirstTransactionAndGoesOutOnce) {
    phone.setFact(facts::paymentService, "slow");
    pay({.merchantName = "First", .questions = {{1, {"yes", "no"}}}});
    openNewest();
    // Arrives while the first card is open and must neither replace it nor receive its answer.
    pay({.merchantName = "Second", .questions = {{2, {"yes", "no"}}}});
    EXPECT_THAT(card(), HasSubstr("First"));
    tap("Yes, that was me");
    EXPECT_THAT(card(), HasSubstr("[Sending your answer…]"));
    EXPECT_THAT(screen.text(), Not(HasSubstr("No, report a problem")));
    // The slow bank has not replied yet, and the answer must not be stored before it does.
    EXPECT_EQ(answerTo("1"), "");
    screen.savePage("answering");
    world.advance(10s);
    EXPECT_EQ(answerTo("1"), "yes");
    EXPECT_EQ(answerTo("2"), "");
    // The notification that was answered is gone and the second one remains. The wallet app was
    // not even started for this.
    EXPECT_EQ(screen.notifications().size(), 1u);
    EXPECT_FALSE(ticketra.running());
}

TEST_F(Tallynote, OpensTheTransactionAfterANoOrAFailureUnlessItWasClosed) {
    struct Case {
        const char *bank, *button, *serviceIdentifier, *answer;
    };
    // A no opens the transaction although the bank took it, and a yes opens it because the bank
    // failed. The service identifier a&b contains the character that separates link parameters, so
    // it has to be escaped on its way to the app.
    for (const Case& each :
         {Case{"up", "No, report a problem", "a&b", "no"}, {"failing", "Yes, that was me", "", ""}}) {
        phone.setFact(facts::paymentService, each.bank);
        pay({.serviceIdentifier = each.serviceIdentifier,
             .merchantName = each.bank,
             .questions = {{1, {"yes", "no"}}}});
        openNewest();
        tap(each.button);
        EXPECT_THAT(top(), StartsWith(std::string("Transaction: Transaction | ") + each.bank));
        // After the failure nothing may be stored, even though the transaction is shown.
        EXPECT_EQ(answerTo(std::to_string(payments)), each.answer);
        EXPECT_TRUE(screen.notifications().empty());
        ASSERT_TRUE(screen.pressHomeButton());
    }

    phone.setFact(facts::paymentService, "slow");
    pay({.questions = {{1, {"no"}}}});
    openNewest();
    tap("No, report a problem");
    // Closed before the slow bank replies: the answer still has to be stored, but no page may open
    // over what the user is doing now.
    tap("Close");
    world.advance(10s);
    // The loop above made two payments, so this one is number 3.
    EXPECT_EQ(answerTo("3"), "no");
    EXPECT_EQ(top(), "");
}

TEST_F(Tallynote, AnAnswerThatFailedCanBeGivenAgain) {
    phone.setFact(facts::paymentService, "failing");
    pay({.merchantName = "Shop", .questions = {{1, {"yes", "no"}}}});
    openNewest();
    tap("Yes, that was me");
    EXPECT_THAT(top(), HasSubstr("Not answered yet"));
    screen.savePage("not answered");
    // The app asks the same question again, and a failure here is told on the page itself.
    tap("No, report a problem");
    EXPECT_THAT(top(), HasSubstr("The bank could not be reached"));
    screen.savePage("not answered again");

    phone.setFact(facts::paymentService, "slow");
    // Neither failed attempt binds the user: after a yes and a no that did not get through, a yes
    // is accepted.
    tap("Yes, that was me");
    EXPECT_THAT(top(), HasSubstr("Sending your answer"));
    screen.savePage("sending");
    world.advance(10s);
    EXPECT_EQ(answerTo("1"), "yes");
    EXPECT_THAT(top(), HasSubstr("Yes, it was me"));
    EXPECT_THAT(screen.text(), Not(HasSubstr("No, report a problem")));
}

TEST_F(Tallynote, AQuestionThatIsAnsweredInOnePlaceIsAskedInNoOther) {
    pay({.questions = {{1, {"yes", "no"}}}});
    // The details are open in the app before the notification is answered, so the page has to
    // follow a change made elsewhere.
    open(WalletTransactionDetailsSensitiveURL("", "1"));
    openNewest();
    tap("Yes, that was me");
    EXPECT_THAT(top(), HasSubstr("Yes, it was me"));
    EXPECT_THAT(screen.text(), Not(HasSubstr("No, report a problem")));

    pay({.questions = {{1, {"yes", "no"}}}});
    open(WalletTransactionDetailsSensitiveURL("", "2"));
    tap("No, report a problem");
    EXPECT_TRUE(screen.notifications().empty());
    // Posted directly, since pay would create a new transaction. It still announces a question,
    // but the stored answer has to win over what the notification says.
    post("again", {{"transaction", "2"}, {"pass", credit}, {"questionType", 1}});
    openNewest();
    EXPECT_THAT(screen.text(), Not(HasSubstr("Yes, that was me")));
}

TEST_F(Tallynote, ShowsNothingWithoutATransaction) {
    // The first has values of the wrong types, the second has proper ones but names a transaction
    // that does not exist.
    for (const Dictionary& userInfo : {Dictionary{{"transaction", 1}, {"pass", Array{}}, {"questionType", "one"}},
                                       Dictionary{{"transaction", "gone"}, {"pass", credit}, {"questionType", 1}}}) {
        // The description serves as identifier, which keeps the two notifications apart.
        post(userInfo.description(), userInfo);
        openNewest();
        EXPECT_EQ(screen.topPage(), "TransactionNotification");
        EXPECT_EQ(card(), "");
        EXPECT_THAT(screen.text(), Not(HasSubstr("Yes, that was me")));
    }
}

// Collects the completions instead of calling them, so that the test decides when and in which
// order look-ups are answered.
struct HeldLookUps final : WalletPaymentService {
    void transactionWithTransactionIdentifier(std::string, Found completion) override { held.push_back(completion); }
    std::vector<Found> held;
};

TEST_F(Tallynote, OfTwoLookUpsTheNewerHolds) {
    const auto service = std::make_shared<HeldLookUps>();
    // Published before the first notification is opened, so that the first look-up already comes
    // here.
    tallynote.program().publish<WalletPaymentService>(service);
    pay({});
    openNewest();
    // A second notification about the same transaction makes the open card look it up again while
    // the first look-up is pending.
    post("again", {{"transaction", "1"}, {"pass", credit}});
    ASSERT_EQ(service->held.size(), 2u);
    // Answers in reverse order: the older reply comes last and must not replace the newer one.
    service->held[1](T{.merchantName = "Newer"});
    service->held[0](T{.merchantName = "Older"});
    // Lets go of whatever the completions captured before the fixture is torn down.
    service->held.clear();
    EXPECT_THAT(card(), HasSubstr("Newer"));
}

}  // namespace
