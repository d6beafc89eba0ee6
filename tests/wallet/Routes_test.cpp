/*
 * Checks where links, shortcuts, activities and taps lead in the wallet app. The fixture stocks
 * the phone with a ticket, a credit card that has two transactions, a card with a balance, and two
 * products to add. A large table then opens link after link in one run of the app and compares the
 * page and the log, and smaller tests cover the calendar, the web host, waiting links and
 * oversized data. Links may show pages but must not change the passes, which is why passes are
 * counted after links and after taps.
 */
#include "platform/passes/WalletPassLibrary.h"
#include "tests/wallet/WalletWorld.h"

namespace {

using testing::HasSubstr;
using testing::StartsWith;
using Kind = WalletPass::Kind;
using Event = ApplicationEvent::Kind;

struct Routes : testing::Test, WalletWorld {
    // The passes declared at the end of the class are made before this body runs, so credit is
    // already valid here. The first letters give the transactions the identifiers B and C, with
    // the services bank/B and bank/C.
    Routes() {
        phone.run([&] {
            for (const std::string name : {"Bakery", "Corner Shop"})
                *WalletStore().addTransaction({.identifier = name.substr(0, 1),
                                               .serviceIdentifier = "bank/" + name.substr(0, 1),
                                               .passUniqueID = credit,
                                               .amount = "42",
                                               .currencyCode = "USD",
                                               .transactionDate = {1.8e9},
                                               .merchantName = name,
                                               .questions = {{1, {"yes"}}}});
        });
        // The products carry different keys, so that a setup page for one purpose can list one of
        // them without the other.
        phone.setFact(facts::paymentProducts, Array{Dictionary{{"name", "Blue card"}, {"featureIdentifier", 2}},
                                                    Dictionary{{"name", "City tram"}, {"cardTypes", Array{103}}}});
    }

    // Counts in the library itself, so the result does not depend on what the app shows.
    std::size_t passCount() {
        return phone.run([] { return WalletPassLibrary().load()->size(); });
    }

    // The last field is a bare 7 instead of an object. It has to be passed over while the two good
    // fields still show, including the row, whose value is a number and not a string.
    const std::string ticket = addTicket(R"({"description": "Concert", "organization": "Town Hall",
        "fields": [{"label": "Row", "value": 12}, {"label": "Doors open", "value": "19:30"}, 7]})");
    const std::string credit = addCard("Everyday", Kind::credit), peer = addCard("Cash", Kind::peer, "20");
};

// Repeated parameters follow different rules. For a transaction the first usable one decides: an
// empty id is passed over, so the service bank/C finds Corner Shop, while id=B before the same
// service finds Bakery. Of the referrers "", a and b the first that is not empty wins, a, but of
// the references a, b and "" the last such one, b. An amount without a currency is not shown.
TEST_F(Routes, EachLinkShowsItsPageOrIsLoggedOnce) {
    struct Case {
        std::string url;
        const char* page;  // how it begins; nullptr: the link is not understood
    };
    // The first pass is unknown and the last is empty, so the page has to settle on the one in the
    // middle.
    const std::string w = "wallet://", pass = w + "pass/" + ticket, query = "?pass=gone&pass=" + credit + "&pass=";
    // Paths are split before they are decoded: N%2F1 is one part and shows N/1, whereas a/b is two
    // parts and is refused. Numbers that are too large stop at the limit: 18446744073709551617
    // shows as 9223372036854775807 instead of wrapping round to 1. Dates are compared without
    // their last digit, because noon UTC on the 30th is already the 31st in the easternmost time
    // zones.
    const Case cases[] = {
        {w + "pass-update/N%2F1", "Screen: A pass was updated | Identifier | N/1"},
        {w + "pass-update/a/b"},
        {"carrelet://pass/" + ticket, "Pass: Concert | Town Hall | Row | 12 | Doors open | 19:30"},
        {pass + "/", "Pass: Concert"},
        {w + "wallet.velmar.com/velmar-card/pass/" + ticket, "Pass: Concert"},
        {"https://wallet.velmar.com/velmar-card/pass/" + ticket},
        {w + "pass"},
        {w + "pass/"},
        {w + "pass/%zz"},
        {pass + "?a=%"},
        {pass + "/Details"},
        {pass + "/details", "PassDetails: Details | Concert | Pass | Issued by | Town Hall | Row | 12"},
        {pass + "/add-value", "Screen: Add money | Card | Concert"},
        {pass + "/renew", "Screen: Renew this pass | Card | Concert"},
        {pass + "/keep-ready", "Pass: Concert | Town Hall | This pass can stay ready"},
        {pass + "/express", "Screen: Use without unlocking | Card | Concert | This"},
        {pass + "/express?market=&market=b", "Screen: Use without unlocking | Card | Concert | Market | Not named"},
        {w + "transaction?id=&service=bank%2FC&id=B", "Transaction: $42.00 | Corner Shop | Card | Everyday"},
        {w + "transaction?other=C&id=B&service=bank%2FC", "Transaction: $42.00 | Bakery"},
        {w + "transaction?id"},
        {w + "automatic-presentation/" + ticket, "Screen: Show automatically | Card | Concert"},
        {w + "automatic-presentation"},
        {w + "add-loyalty-pass/Shop", "Screen: Add a loyalty pass | Identifier | Shop"},
        {w + "payment-setup?referrer=r",
         "Setup: Add a card | Choose the card that you want in your wallet. | Blue card | City tram"},
        {w + "card-on-file/r",
         "Setup: Add a card on file | Choose the card that you want in your wallet. | City tram | Suggested by | r"},
        {w + "select-product/net/tram",
         "Setup: Choose a card | Choose the card that you want in your wallet. | City tram | Network | net | Transit "
         "network | tram"},
        {w + "peer-top-up", "Screen: Top up your balance"},
        {w + "peer-terms", "Screen: Terms for paying people"},
        {w + "peer-setup?amount=1&amount=2.5&amount=&currency=EUR&state=receive&sender=a+b",
         "Screen: Set up paying people | Amount | €2.50 | Step | 2 | Sender | a+b"},
        {w + "peer-setup?amount=1&sender=ann", "Screen: Set up paying people | Step | 0 | Sender | ann"},
        {w + "schedule-payment/" + credit, "Screen: Schedule a payment | Card | Everyday"},
        {w + "payment-details/" + credit + "?reference=a&reference=b&reference=",
         "Screen: Payment details | Card | Everyday | Reference | b"},
        {w + "payment-details"},
        {w + "peer", "Pass: Cash | Balance | $20.00"},
        {w + "credit", "Pass: Everyday | Velmar Bank | Corner Shop"},
        {w + "credit/"},
        {w + "credit/x/details", "PassDetails: Details | Everyday"},
        {w + "credit/pay-bill", "Screen: Schedule a payment | Card | Everyday"},
        {w + "credit/balance", "Screen: Balance details | Card | Everyday"},
        {w + "credit/locationRequest", "Pass: Everyday"},
        {w + "setup/feature/card?referrer=&referrer=a&referrer=b",
         "Setup: Set up a feature | Choose the card that you want in your wallet. | Blue card | Feature | card | "
         "Suggested by | a"},
        {w + "setup/other/unknown",
         "Setup: Add a card | Choose the card that you want in your wallet. | Blue card | City tram"},
        {w + "setup/feature", "Setup: Add a card |"},
        {w + "virtual-card/V/details", "Screen: Virtual card | Identifier | V"},
        {w + "virtual-card//details"},
        {w + "spending" + query, "Screen: Your spending | Card | Everyday | Type | 0 | Unit | 9223372036854775807"},
        {w + "spending" + query + "&type=18446744073709551617&unit=3",
         "Screen: Your spending | Card | Everyday | Type | 9223372036854775807 | Unit | 3"},
        {w + "spending?pass="},
        {w + "balance" + query, "Screen: Balance details | Card | Everyday"},
        {w + "balance"},
        {w + "glintback" + query + "&date=2024-12-30T12:00+0000",
         "Screen: Glintback earned | Card | Everyday | Date | 2024-12-3"},
        {w + "glintback" + query + "&date=2024-13-30T12:00+0000"},
        {w + "discovery/card/Tips/more?referrer=r", "Screen: Discover | Identifier | Tips | Suggested by | r"},
        {w + "discovery/other/Tips"},
        {w + "nowhere"},
        {w + std::string(1 << 20, 'x')},
        {w + "pass-update/%FF" + std::string(1 << 20, 'x'), "Screen: A pass was updated"},
    };
    bringToFront();
    for (const Case& each : cases) {
        // Shortened because some links are longer than a million characters.
        SCOPED_TRACE(each.url.substr(0, 150));
        // Goes back to the start page, so that a link that is not understood is seen to leave it
        // in front.
        send({Event::activity, WalletPassListActivityType});
        // Cleared after the reset and before the link, so that the counts below belong to this
        // link alone.
        phone.log->clear();
        open(each.url);
        EXPECT_THAT(top(), StartsWith(each.page ? each.page : "Start: Wallet | Everyday"));
        EXPECT_EQ(phone.log->count("didn't understand URL " + each.url.substr(0, 100)), each.page ? 0 : 1);
        // Counts by category as well, so that a second message with another wording would be
        // noticed.
        EXPECT_EQ(std::ranges::count(phone.log->entries(), "wallet", &LogEntry::category), each.page ? 0 : 1);
    }
    EXPECT_EQ(passCount(), 3u);
    // One start for the whole table means that no link, however long or malformed, ended the app.
    EXPECT_EQ(ticketra.starts(), 1);
}

TEST_F(Routes, ADateIsShownInTheUsersCalendar) {
    phone.setFact(facts::language, "th_TH");
    open("wallet://glintback?pass=" + credit + "&date=2024-12-30T12:00+0000");
    // The year is 2024 + 543 = 2567 in the Buddhist calendar, while the date in the link is still
    // read as Gregorian.
    EXPECT_THAT(top(), HasSubstr("Date | 2567-12-3"));
}

TEST_F(Routes, TheWebHostIsAPreference) {
    // Set before the app first starts. The host and the part after it are then skipped, so the
    // rest is read like the plain peer link.
    phone.setPreference(WalletAppBundleIdentifier, WalletCardWebHostPreference, "cards.example");
    open("wallet://cards.example/velmar-card/peer");
    EXPECT_THAT(top(), StartsWith("Pass: Cash"));
}

TEST_F(Routes, ShortcutsAndActivitiesFindTheirPass) {
    struct Case {
        ApplicationEvent event;
        const char* page;
    };
    // The order matters: the unknown shortcut and the activity without a pass have no target of
    // their own, and expect the page of the case before them to stay.
    const Case cases[] = {
        {{Event::shortcut, "last-transaction", {{"pass", credit}}}, "Pass: Everyday"},  // and starts the app
        {{Event::shortcut, "other"}, "Pass: Everyday"},
        {{Event::shortcut, "add-card"}, "Setup"},
        {{Event::shortcut, "open-pass", {{"pass", ticket}}}, "Pass: Concert"},
        {{Event::activity, WalletViewPassActivityType}, "Pass: Concert"},
        {{Event::activity, WalletViewPassActivityType, {{"pass", peer}}}, "Pass: Cash"},
        {{Event::activity, WalletPassListActivityType}, "Start"},
        {{Event::activity, SearchResultActivityType, {{"item", ticket}}}, "Pass: Concert"},
        {{Event::activity, SearchResultActivityType}, "Start"},
    };
    for (const Case& each : cases) {
        SCOPED_TRACE(each.event.name);
        EXPECT_EQ(send(each.event), "handled");
        EXPECT_THAT(top(), StartsWith(each.page));
    }
    // The log is not cleared between events, so this is the total for the whole list.
    EXPECT_EQ(phone.log->count("There is no pass"), 1);
}

TEST_F(Routes, TheLastOfTheLinksThatWaitedStaysInFront) {
    // While the phone is locked both links have to wait, and they are handled together after the
    // unlock.
    phone.setFact(facts::uiLocked, true);
    open("wallet://credit/details");
    open("wallet://pass/" + addTicket(R"({"description": "Ferry"})"));  // which makes the passes outdated
    phone.setFact(facts::uiLocked, false);
    world.advance(1s);
    EXPECT_EQ(top(), "Pass: Ferry");
}

TEST_F(Routes, OnlyATapAddsOrRemovesAPass) {
    open("wallet://payment-setup");
    screen.savePage("products");
    tap("Blue card");
    EXPECT_THAT(top(), StartsWith("Product: Blue card"));
    tap("Close");
    tap("City tram");
    // Looking at two products has added nothing; the count becomes four only after the button
    // below.
    EXPECT_EQ(passCount(), 3u);
    tap("Add This Card");
    EXPECT_THAT(
        top(),
        StartsWith(
            "Start: Wallet | Everyday | Velmar Bank | Cash | Payments to people | City tram | Transit card | Concert"));

    tap("Edit");
    screen.savePage("passes");
    tap("Concert");
    tap("Remove From Wallet");
    tap("Cancel");
    // The first button merely asks, so after Cancel all four passes are still there.
    EXPECT_EQ(passCount(), 4u);
    tap("Remove From Wallet");
    tap("Remove");
    EXPECT_THAT(top(), testing::AllOf(StartsWith("Edit"), testing::Not(HasSubstr("Concert"))));
    EXPECT_EQ(passCount(), 3u);

    open("wallet://pass/" + credit + "/keep-ready");
    screen.savePage("keep ready");
    // The link shows the offer, but the card is not kept ready before the tap.
    EXPECT_FALSE(phone.log->contains("is kept ready"));
    tap("Keep Ready");
    EXPECT_TRUE(phone.log->contains("is kept ready"));
    // The fixture gave this transaction a question that nobody has answered, so its page asks it.
    tap("Bakery");
    EXPECT_THAT(top(), HasSubstr("Was this you? | Not answered yet"));
}

TEST_F(Routes, AStrangersHugePassStillShows) {
    std::string fields;
    // Every entry ends in a comma, and the empty object appended below keeps the list valid JSON.
    // That object also tests a field with neither label nor value.
    for (int count = 0; count < 5000; ++count) fields += R"({"label": "a", "value": "b"},)";
    open("wallet://pass/" +
         addTicket(R"({"description": ")" + std::string(500'000, 'x') + R"(", "fields": [)" + fields + "{}]}") +
         "/details");
    EXPECT_THAT(top(), StartsWith("PassDetails: Details | xxx"));
}

}  // namespace
