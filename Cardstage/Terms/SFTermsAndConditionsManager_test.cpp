#include "Cardstage/Terms/SFTermsAndConditionsManager.h"

#include "Cardstage/kit/CSGBaseMainController.h"
#include "account-service/AccountServer.h"
#include "platform/accounts/AccountAuthenticator.h"
#include "platform/accounts/AccountServerBag.h"
#include "platform/net/MemoryNetwork.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/values/Text.h"
#include "tests/cards/CardWorld.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Events = std::vector<std::string>;
using ShowWarranty = SFTermsAndConditionsManager::ShowWarranty;

constexpr const char *ada = "ada@example.com", *offlineText = "could not be fetched";

// Shows the terms as soon as it appears, and drops their manager at the decision.
struct TermsCard : CSGBaseMainController {
    explicit TermsCard(Events& events) : CSGBaseMainController({}), events(events) {}

    void start() override {
        if (userInfo.contains("bundle")) ui::Bundle::setMain(userInfo.get("bundle", ""));
        manager.emplace(weak_from_this(), userInfo.get("warranty", true) ? ShowWarranty::yes : ShowWarranty::no);
        manager->loadedHandler = [this] { events.push_back("loaded"); };
        manager->completionHandler = [this](bool agreed) {
            events.push_back(agreed ? "agreed" : "disagreed");
            manager.reset();
            dismiss(CSGDismissReasonFinished);
        };
        manager->activate();
    }

    Events& events;
    std::optional<SFTermsAndConditionsManager> manager;
};

struct Terms : testing::Test {
    Terms() {
        phone.publishInEachProgram<Network>(network.host("phone"));
        home.publishInEachProgram<Network>(network.host("accounts"));
        *AccountDirectory(home.device).set(*AccountHolder::with(ada, {}, {}), "open sesame");
        const auto note = [this](const AccountRequest& request, int status) {
            if (request.name == "signIn") return;
            Events words{request.name, std::to_string(status)};
            for (const Value& terms : request.body.get("terms", Array()))
                words.push_back(terms.as<Dictionary>()->get("name", ""));
            heard.push_back(join(words, " "));
            headers = request.headers;
        };
        home.run([&] {
            Program::current().publish<AccountServer>(
                std::make_shared<AccountServer>(authority, AccountServer::Options{HttpUrl::usualPort, "", note}));
        });
        *bag.setServer({"https://accounts", authority.anchor.pem()});
        phone.client().run([&] { *signInAccount(ada, "open sesame"); });
        phone.setFact(facts::accountMustAcceptTerms, true);
    }

    void decide(const char* button) {
        *screen.tap(button);
        cards.world.advance(2s);
    }
    bool mustAccept() { return Facts(phone.device).get(facts::accountMustAcceptTerms); }

    Events events, heard;
    HttpHeaders headers;
    CardWorld cards{{{"TermsCard", [this] { return std::make_shared<TermsCard>(events); }}}};
    MemoryNetwork network{cards.world.engine};
    TestDevice &phone = cards.phone.device, &home = cards.world.addDevice("accounts");
    TestScreen& screen = cards.screen;
    const AccountServerBag bag{phone.device};
    const AccountAuthority authority = AccountAuthority::found(cards.world.engine.wallTime());
    const AnswerScript script{home.folder};
};

TEST_F(Terms, ComeFromTheServerWhichHearsOfTheAgreementOnce) {
    phone.setFact(facts::country, "de");
    cards.raise("TermsCard");
    EXPECT_TRUE(screen.shows("Nimbrel. Your account"));
    EXPECT_EQ(headers.find("X-XMz-Country"), "DE");
    EXPECT_TRUE(headers.find("User-Agent") && headers.find("X-XMz-Client-Info"));

    *script.add("agreeToTerms", {.waitMilliseconds = 1000});
    *screen.tap("Agree");
    EXPECT_FALSE(screen.tap("Agree"));
    EXPECT_FALSE(screen.tap("Disagree"));
    cards.world.advance(2s);
    EXPECT_FALSE(mustAccept());

    cards.raise("TermsCard", {{"warranty", false}});
    decide("Disagree");
    EXPECT_THAT(heard, ElementsAre("terms 200 RoomelSLA QuolmWarranty Privacy Nimbrel", "agreeToTerms 200",
                                   "terms 200 RoomelSLA Privacy"));
    EXPECT_THAT(events, ElementsAre("loaded", "agreed", "loaded", "disagreed"));
    EXPECT_EQ(cards.controllersAlive(), 0u);
}

TEST_F(Terms, CountAsAgreedAlthoughTheReportFails) {
    cards.raise("TermsCard");
    *script.add("agreeToTerms", {.status = 503});
    decide("Agree");
    EXPECT_THAT(events, ElementsAre("loaded", "agreed"));
    EXPECT_TRUE(mustAccept());
}

// "front" proves to be the account server too, and leads on to itself, then to "accounts".
TEST_F(Terms, TheCredentialsGoToTheFirstHostAlone) {
    TestDevice& front = cards.world.addDevice("front");
    front.publishInEachProgram<Network>(network.host("front"));
    std::string next = "https://accounts/terms";
    Events authorized;
    const auto answer = [&](HttpServerConnection& connection, const HttpServerConnection::Request& request) {
        if (request->headers.find("Authorization")) authorized.push_back(request->path());
        const bool leadsOn = request->path() != "/page";
        const std::string location = request->path() == "/terms" ? "/again" : next;
        connection.respond(
            request, leadsOn ? 307 : httpStatus::ok, {{"Connection", "close"}, {"Location", location}},
            toBytes(R"(<page><paragraph>Elsewhere</paragraph><element name="disagree" label="No"/><element name="agree"
                label="Yes"><clientInfo agreeUrl="https://accounts/agreeToTerms"/></element></page>)"));
    };
    const auto opened = [&](const std::shared_ptr<HttpServerConnection>& connection) {
        connection->request = [&, weak = std::weak_ptr(connection)](const auto& request) {
            answer(*weak.lock(), request);
        };
        connection->schedule();
    };
    front.run([&] {
        Program::current().publish<HttpServer>(std::make_shared<HttpServer>(
            HttpServerOptions{.port = HttpUrl::usualPort, .identity = authority.server}, HttpServerEvents{opened}));
    });
    *bag.setServer({"https://front", authority.anchor.pem()});

    cards.raise("TermsCard");
    ASSERT_TRUE(cards.waitFor(offlineText));
    EXPECT_THAT(heard, ElementsAre(testing::StartsWith("terms 401")));
    EXPECT_FALSE(headers.find("Authorization"));
    decide("Disagree");

    next = "/page";
    cards.raise("TermsCard");
    ASSERT_TRUE(cards.waitFor("Elsewhere"));
    decide("Yes");
    EXPECT_EQ(heard.size(), 1u) << "no agreement goes to another host";
    EXPECT_TRUE(mustAccept());
    EXPECT_THAT(authorized, ElementsAre("/terms", "/again", "/terms", "/again", "/page"));
    EXPECT_THAT(events, ElementsAre("loaded", "disagreed", "loaded", "agreed"));
}

TEST_F(Terms, FallBackToTheOfflineDocument) {
    const std::pair<const char*, Task> causes[] = {
        {"Agree", [&] { *script.add("terms", {.status = 500}); }},
        {"Disagree", [&] { *AccountDirectory(home.device).set(*AccountHolder::with(ada, {}, {}), "another"); }},
        {"Agree",
         [&] {
             *bag.setServer({"https://nowhere", ""}), phone.setFact(facts::language, "de_CH");
         }},
        {"Disagree", [&] { phone.setFact(facts::accountName, ""); }},
    };
    for (const auto& [button, cause] : causes) {
        cause();
        cards.raise("TermsCard");
        ASSERT_TRUE(cards.waitFor(offlineText));
        screen.savePage("offline");
        decide(button);
        EXPECT_THAT(std::exchange(events, {}), ElementsAre("loaded", button[0] == 'A' ? "agreed" : "disagreed"));
    }
    EXPECT_THAT(heard, ElementsAre(testing::StartsWith("terms 500"), testing::StartsWith("terms 401")));
    EXPECT_TRUE(mustAccept());
}

TEST_F(Terms, ASilentServerIsGivenUpAndNotHeardAnyMore) {
    *script.add("terms", {.waitMilliseconds = 30'000});
    cards.raise("TermsCard");
    cards.world.advance(19s);
    EXPECT_FALSE(screen.shows(offlineText));
    cards.world.advance(2s);
    EXPECT_TRUE(screen.shows(offlineText));
    cards.world.advance(30s);
    EXPECT_TRUE(screen.shows(offlineText));
    decide("Agree");
    EXPECT_THAT(events, ElementsAre("loaded", "agreed"));

    *script.add("agreeToTerms", {.waitMilliseconds = 30'000});
    cards.raise("TermsCard");
    decide("Agree");
    screen.savePage("agreeing");
    cards.world.advance(19s);
    EXPECT_THAT(events, ElementsAre("loaded", "agreed", "loaded", "agreed"));
}

TEST_F(Terms, WithoutThatDocumentTooTheAnswerIsNo) {
    *script.add("terms", {.status = 500});
    cards.raise("TermsCard", {{"bundle", "empty"}});
    cards.world.advance(1min);
    EXPECT_THAT(events, ElementsAre("disagreed"));
}

TEST_F(Terms, ACardThatGoesWhileTheyLoadHearsNothing) {
    *script.add("terms", {.waitMilliseconds = 5000});
    cards.raise("TermsCard");
    *screen.pressHomeButton();
    cards.world.advance(10s);
    EXPECT_THAT(events, IsEmpty());
    EXPECT_EQ(screen.text(), "");
}

}  // namespace
