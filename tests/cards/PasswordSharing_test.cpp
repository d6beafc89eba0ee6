/*
 * Plays the password sharing card on a simulated phone against simulated guests, and compares what
 * the card shows and records with what the guest really got. SharingWorld prepares the phone and
 * supplies the steps that the tests combine: bring a guest, press "Allow", then read the result.
 * The result comes from two independent places, the errorCode of the last "Done" event and the
 * file in which the guest saves the key. A card comes up either because a guest asks or because a
 * test raises it with a request of its own. Tests move the simulated time on between steps, since
 * much of the behaviour depends on delays.
 */
#include "Cardstage/PasswordSharing/PasswordSharingViewControllerProxy.h"
#include "VelmarIDAgent/TestAccounts.h"
#include "platform/accounts/AccountServerBag.h"
#include "platform/contacts/ContactStore.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/ManagedFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/testing/RecordedMetrics.h"
#include "platform/testing/Seeds.h"
#include "platform/values/Json.h"
#include "platform/values/Text.h"
#include "platform/wifi/KnownNetworks.h"
#include "tests/cards/CardWorld.h"
#include "vuvidir/Errors.h"
#include "vuvidir/SFPasswordSharingSession.h"
#include "vuvidir/nearby/AdvertisementFields.h"

namespace {

using testing::ElementsAre, testing::HasSubstr, testing::IsEmpty, testing::Not;

constexpr char sharingCard[] = "PasswordSharingViewControllerProxy", sam[] = "sam@example.com";

// The mode fills the last twelve digits of the identifier, so mode 3 gives
// "00000000-0000-0000-0000-000000000003". Cards raised with it need no guest.
Dictionary testMode(int mode) { return {{"deviceIdentifier", formatText("00000000-0000-0000-0000-%012d", mode)}}; }

// Kim's phone knows "Cabin", and has Sam and Eve as contacts.
struct SharingWorld : CardWorld {
    explicit SharingWorld(std::uint64_t seed = 0) : CardWorld(passwordSharingCards(), seed, {}, {addAccountAgentRows}) {
        connectWiFi(phone.device);
        signIn(phone.device, kim, {"Sam", "Eve"});
        // Answers a guest's request to sign in with the identity and validation record of the
        // person it names. The server's anchor certificate is read once, here, and copied into the
        // handler.
        signThingIn = [this, anchor = *Certificate::fromPem(AccountServerBag(phone.device.device).server().anchorPem)](
                          const things::SignIn& request) {
            const TestAccounts::Person person{request.name};
            return things::ThingAccount{{accounts.identityOf(person), accounts.validationRecordOf(person)}, anchor};
        };
    }

    void signIn(TestDevice& device, const std::string& address, const std::vector<std::string>& contacts) {
        accounts.signIn(device, {address});
        for (const std::string& name : contacts)
            device.run([&] {
                *ContactStore().save(
                    {.identifier = name,
                     .givenName = name,
                     .emailAddresses = {lowerAscii(name) + "@work.example", lowerAscii(name) + "@example.com"}});
            });
        // Restarted only after the account and the contacts are in place, so that the daemon
        // starts with both.
        conveydOf(device).restart();
        world.advance(10s);
    }

    // It says that it is Sam's. Its card has been up for more than a second when this returns.
    SimulatedThing guest(const std::string& account = sam, const std::string& network = "Cabin") {
        // The 1100 ms below get past the first second, in which the card takes no tap, so a caller
        // may press "Allow" straight away.
        const SimulatedThing thing = quietGuest(account, network);
        EXPECT_TRUE(waitFor("Allow"));
        world.advance(1100ms);
        return thing;
    }
    SimulatedThing quietGuest(const std::string& account = sam, const std::string& network = "Cabin") {
        Arguments options{"guest", "--wants", network, "--as", sam, "--save", saved};
        if (!account.empty()) options.insert(options.end(), {"--server", "-", "--anchor", "-", "--account", account});
        return simulate(phone, options);
    }
    // Raises the card with this request instead of waiting for the guest's own asking, which lets
    // a test make the card and the guest disagree. The second before the tap is needed because
    // earlier taps are ignored.
    void allow(const Dictionary& request) {
        raise(sharingCard, request);
        world.advance(1s);
        *screen.tap("Allow");
    }
    // "cid" carries the identifier under which signIn saved the contact, and "nw" the network that
    // the card names.
    static Dictionary requestOf(const Uuid& peer, const std::string& network = "Cabin") {
        return {{"deviceIdentifier", peer.text()}, {"cid", "Sam"}, {"nw", network}};
    }
    void close() {
        *screen.tap("Close");
        world.advance(1s);
    }

    // A missing file, unreadable JSON and a missing "key" all give "". Guests of one world save to
    // the same path, so this does not tell which of them got the key.
    std::string savedKey() const {
        return json::readDictionary(asText(readFile(saved).valueOr({}))).valueOr({}).get("key", "");
    }
    // Later matches overwrite earlier ones, so the last event wins. Without a match the result is
    // empty, and the default that the caller passes to get() decides.
    Dictionary lastEvent(const std::string& name) const {
        Dictionary fields;
        for (const Dictionary& line : RecordedMetrics(phone.device.folder).lines(metrics::eventsFile))
            if (line.get("event", "") == "com.velmar.sharing.PasswordConvey" + name)
                fields = line.get("fields", Dictionary());
        return fields;
    }
    // Waits for the end page before it reads the event. A missing errorCode counts as 1, so that
    // an event that was never written cannot pass for success, which is 0.
    std::int64_t outcome() {
        EXPECT_TRUE(waitFor("doneUI"));
        return lastEvent("Done").get("errorCode", std::int64_t{1});
    }
    // Looks at the last layer alone and needs at least one to be there.
    std::vector<std::string> awakeReasons() { return screen.look().layers.back().info.awakeReasons; }

    const TestAccounts accounts{world};
    const TemporaryFolder folder;
    // Must stay below folder, whose path it is built from.
    const Path saved = folder.path() / "network.json";
};

// Gives each TEST_F a new world. The seeded test at the end creates its own worlds instead,
// because it needs one for each seed.
struct PasswordSharing : testing::Test, SharingWorld {};

TEST_F(PasswordSharing, AGuestGetsTheKeyButNotInTheFirstSecond) {
    // The quiet guest is used because guest() would let the first second pass, which is the time
    // under test.
    const SimulatedThing thing = quietGuest();
    ASSERT_TRUE(waitFor("Allow"));
    EXPECT_EQ(textOf("detailLabel"), "Sam asks for the password of the Wi-Fi network “Cabin”.");
    // Half a second in, neither the tap nor the swipe below has an effect: no key is saved, and
    // the card is still there to take the second tap at 1100 ms.
    world.advance(500ms);
    *screen.tap("Allow");
    *screen.drag(380);
    *screen.drop(2000);
    world.advance(600ms);
    EXPECT_EQ(savedKey(), "");

    *screen.tap("Allow");
    EXPECT_EQ(outcome(), 0);
    EXPECT_EQ(savedKey(), wifiKey);
    EXPECT_THAT(saidBy(thing), HasSubstr("got the password of \"Cabin\" from Phone.\nGuest: needs nothing."));
    // Neither the network's key nor the pass phrase may reach the log. Counts are not negative, so
    // a sum of 0 means that both are absent.
    EXPECT_EQ(
        phone.device.log->count(wifiKey) + phone.device.log->count(SFPasswordSharingPassPhrase(phone.device.device)),
        0);
    // The end page is still up after this, but it must no longer keep the screen awake, and the
    // whole exchange has left a single usage record.
    world.advance(15s);
    EXPECT_EQ(usageRecords("PasswordSharing").size(), 1u);
    EXPECT_THAT(awakeReasons(), IsEmpty());

    *screen.tap("Done");
    world.advance(1s);
    EXPECT_THAT(screen.alerts(), IsEmpty());
    EXPECT_EQ(lastEvent("Dismiss").get("actionType", 0), 5);
    EXPECT_EQ(lastEvent("Dismiss").get("shareState", 0), 4);
    std::vector<std::string> power;
    // Records under other names are skipped, and the rest become "state scanRate" in the order in
    // which they were written, so the expectation covers the order too.
    for (const Dictionary& line : RecordedMetrics(phone.device.folder).lines(metrics::powerFile))
        if (const Dictionary fields = line.get("fields", Dictionary()); line.get("name", "") == "WiFiPasswordSharing")
            power.push_back(fields.get("state", "") + " " + fields.get("scanRate", ""));
    EXPECT_THAT(power, ElementsAre("Start High", "Stop High", "Stop Invalid"));
}

TEST_F(PasswordSharing, NoKeyGoesToAnybodyElseOrForAnotherNetwork) {
    // Both networks have the same key as "Cabin", but "Office" is kept private. Any key that got
    // out would show in savedKey().
    phone.device.run([] {
        *WiFiAddKnownNetwork("Office", wifiKey, WiFiShareMode::keptPrivate);
        *WiFiAddKnownNetwork("Attic", wifiKey);
    });
    phone.device.setPreference("pwsGrantingEnabled", 0);
    // The account is what the guest can prove, wants is the network it asks for, and changes alter
    // the card's request. In "the card shows another network" the guest wants "Attic" while the
    // request still says "Cabin", which gives kSFStatusParameter.
    const struct {
        const char *name, *account, *wants;
        Dictionary changes;
        std::int64_t status;
    } cases[] = {
        {"it only claims the address", "", "Cabin", {}, kSFStatusNotProven},
        {"it is another contact", "eve@example.com", "Cabin", {}, kSFStatusNotProven},
        {"the card names nobody", "", "Cabin", {{"cid", 7}}, kSFStatusNotProven},
        {"the network has become private", sam, "Office", {{"nw", "Office"}}, kSFStatusUnsupported},
        {"the card shows another network", sam, "Attic", {}, kSFStatusParameter},
        {"a hotspot has no key", sam, "Phone", {{"nw", "Phone"}, {"hs", 1}}, kSFStatusNotFound},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        const SimulatedThing thing = quietGuest(each.account, each.wants);
        Dictionary request = requestOf(thing.identifier);
        // The changes replace entries of the same name, so {"cid", 7} puts a number where "Sam"
        // was, and the card then names no contact.
        request.merge(each.changes);
        allow(request);
        EXPECT_EQ(outcome(), each.status);
        EXPECT_EQ(savedKey(), "");
        EXPECT_THAT(saidBy(thing), Not(HasSubstr("needs nothing")));
        screen.savePage(request.contains("hs") ? "hotspot failed" : "failed");
        close();
        // Otherwise this guest would still be asking during the next case.
        thing.program.kill();
    }

    const SimulatedThing thing = quietGuest();
    // Set when the guest is already there. Its account is proven and "Cabin" may be shared, so
    // nothing but this fact can explain the refusal.
    phone.device.setFact(facts::passwordSharingAllowed, false);
    allow(requestOf(thing.identifier));
    EXPECT_EQ(outcome(), kSFStatusUnsupported);
    EXPECT_EQ(savedKey(), "");
}

TEST_F(PasswordSharing, AHotspotsKeyIsTheGivenOne) {
    // Differs from the key of the known network, so finding it in the guest's file shows that it
    // came from "psk" in the request.
    const std::string key(64, 'c');
    Dictionary request = requestOf(quietGuest(sam, "Phone").identifier, "Phone");
    request.merge({{"hs", true}, {"psk", key}});
    allow(request);
    EXPECT_EQ(outcome(), 0);
    EXPECT_EQ(savedKey(), key);
    EXPECT_TRUE(lastEvent("Done").get("isHotspot", false));
    EXPECT_EQ(phone.device.log->count(key), 0);
}

TEST_F(PasswordSharing, AWrongPassPhraseIsTriedOnceAndTheRightOneWaitsForTheThrottle) {
    const SimulatedThing thing = guest();
    // Closes the card that the guest's asking has brought, because each attempt below raises its
    // own.
    close();
    const auto failThrice = [&] {
        phone.device.setPreference("pwsPassPhrase", "another");
        for (int count = 0; count < 3; ++count) {
            // Cleared for each attempt, so that the count of prompts below belongs to this attempt
            // alone.
            phone.device.log->clear();
            allow(requestOf(thing.identifier));
            EXPECT_EQ(outcome(), -6700);
            EXPECT_EQ(phone.device.log->count("Prompt for PIN"), 2);
            close();
        }
        // The wrong pass phrase is taken back, and yet the fourth attempt does not go through at
        // once. Three seconds after the card came up there is still no key, and the card keeps the
        // screen awake while it waits.
        phone.device.setPreference("pwsPassPhrase", Value());
        allow(requestOf(thing.identifier));
        world.advance(2s);
        EXPECT_THAT(awakeReasons(), ElementsAre("com.velmar.Cardstage.WiFiPasswordSharing"));
        EXPECT_EQ(savedKey(), "");
    };
    failThrice();
    screen.savePage("sharing");
    // The guest stops asking during that wait, which must end the card with an error instead of
    // leaving it waiting.
    thing.type("done");
    EXPECT_EQ(outcome(), -71166);
    close();

    thing.type("again");
    allow(requestOf(thing.identifier));
    // The start page stays up while the sharing is under way. The next line then waits for the end
    // page.
    EXPECT_EQ(screen.topPage(), "Start");
    EXPECT_EQ(outcome(), 0);
}

TEST_F(PasswordSharing, TheCardGoesWhenTheGuestStopsAskingOrIsLost) {
    for (const bool isLost : {false, true}) {
        const SimulatedThing thing = guest();
        isLost ? thing.program.kill() : thing.type("done");
        // A guest that says it is done is noticed within two seconds. One that is killed says
        // nothing, so its absence has to be noticed first, which takes longer.
        world.advance(isLost ? 12s : 2s);
        EXPECT_THAT(screen.alerts(), IsEmpty());
        EXPECT_EQ(lastEvent("Dismiss").get("actionType", 0), 22);
        // The default is -1 because 0 is the expected value, and a missing field must not match
        // it.
        EXPECT_EQ(lastEvent("Dismiss").get("shareState", -1), 0);
        thing.program.kill();
        phone.turnScreenOffAndOn();
    }
}

TEST_F(PasswordSharing, APeerThatStopsAskingOnceItHasTheKeyCountsAsSuccess) {
    // A second device with its own SFService takes the guest's place, because this peer has to
    // leave a request unanswered.
    TestDevice& mute = addConveyd("Mute", {}, {addAccountAgentRows});
    signIn(mute, sam, {"Kim"});
    TestProgram& app = appOn(mute);
    SFService& service = *app.keep(app.run([] { return std::make_unique<SFService>(); }));
    const auto ask = [&](bool asks) {
        service.setAction({{adField::actionType, SFDeviceActionWiFiPassword}, {adField::needsSetup, asks}});
    };
    app.run([&] {
        service.identifier = SFServiceIdentifierPasswordSharing;
        // Step 1 is accepted. For any other step the responder is stored in the handler without
        // being called, and the peer stops asking. The phone gets no answer and has to conclude
        // from the changed advertisement that the key arrived, which it records as missingAck.
        service.receivedRequestHandler = [&, kept = SFService::ObjectResponder()](auto&, const Dictionary& header,
                                                                                  auto&, auto respond) mutable {
            header.get("step", 0) == 1 ? respond(0, {}, {{"accepted", true}}) : (kept = respond, ask(false));
        };
        ask(true);
        service.activateWithCompletion({});
    });
    allow(requestOf(bluetoothIDOf(mute)));
    EXPECT_EQ(outcome(), 0);
    EXPECT_TRUE(lastEvent("Done").get("missingAck", false));
}

TEST_F(PasswordSharing, ThePagesWordWhatIsKnown) {
    // The first text is expected when the card comes up, the second one second after "Allow".
    const struct {
        const char* name;
        Dictionary request;
        const char *asks, *ends;
    } cases[] = {
        {"no name", testMode(1), "A device near you asks", "can now join the Wi-Fi network"},
        {"sample", testMode(2), "Robin Alder asks for the password of the Wi-Fi network “WiFiNetwork”", "Done"},
        {"fails", testMode(3), "Share your Wi-Fi", "The Wi-Fi password did not arrive"},
        {"hotspot", testMode(4), "Robin Alder wants to join your personal hotspot", "now join your personal hotspot"},
        {"hotspot fails", testMode(5), "Share your hotspot", "The hotspot’s password did not arrive"},
        {"device", testMode(6), "The device “Kitchen Tablet” asks", "Sharing failed"},
        {"long", testMode(7), "network with a guest", "Sharing failed"},
        {"hotspot without a name", {{"hs", true}}, "A device near you asks", "Sharing failed"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        raise(sharingCard, each.request);
        EXPECT_THAT(screen.text(), HasSubstr(each.asks));
        // One side is made a std::string so that the texts are compared and not the pointers.
        if (each.name == std::string("hotspot") || each.name == std::string("long")) screen.savePage(each.name);
        world.advance(1s);
        *screen.tap("Allow");
        world.advance(1s);
        EXPECT_THAT(screen.text(), AllOf(HasSubstr(each.ends), Not(HasSubstr("Error")), Not(HasSubstr("Report"))));
        close();
    }
}

TEST_F(PasswordSharing, OnlyAnInternalBuildGrantsByItselfAndShowsDetails) {
    // This preference alone must change nothing: the first card below still shows its start page.
    // With internalBuild set, the same request gets to the error details without a tap.
    phone.device.setPreference("pwsAutoGrant", 1);
    phone.device.setFact(facts::fennamoorRegion, true);
    raise(sharingCard, testMode(3));
    EXPECT_EQ(textOf("titleLabel"), "Share your WLAN");
    close();

    phone.device.setFact(facts::internalBuild, true);
    raise(sharingCard, testMode(3));
    EXPECT_THAT(textOf("infoLabel"), AllOf(HasSubstr("The WLAN password"), HasSubstr("-6700")));
    screen.savePage("internal");
    *screen.tap("reportBugButton");
    EXPECT_THAT(openedURLs(), ElementsAre(HasSubstr("Title=WiFi%20Vuvidir%3A%20Share%20failed")));
}

TEST_F(PasswordSharing, EveryWayOut) {
    // No device has this identifier, so the ways out are tried on a card whose peer is absent.
    Dictionary request = requestOf(things::identifierOf("Nobody"));
    request.merge({{"hs", true}, {"psk", "secret"}, {"dn", "Phone"}, {"eh", "hash"}, {"ph", "hash"}});
    expectEveryWayOut({.className = sharingCard, .userInfo = request});
    // With this walk the ways out are tried after "Allow". Mode 3 leads to a failure page and mode
    // 1 to a success page, and each ignores a different gesture.
    const Task pressAllow = [&] { world.advance(1s), *screen.tap("Allow"); };
    expectEveryWayOut(
        {.className = sharingCard, .userInfo = testMode(3), .walk = pressAllow, .ignored = {WayOut::tapBeside}});
    expectEveryWayOut(
        {.className = sharingCard, .userInfo = testMode(1), .walk = pressAllow, .ignored = {WayOut::swipe}});
}

// The seed decides the order of tasks, and when the guest goes and the user acts.
TEST(PasswordSharingInAnyOrder, SuccessIsShownOnlyWhenTheGuestHasTheKey) {
    const Seeds seeds(12);
    for (std::uint64_t seed = seeds.first; seed <= seeds.last; ++seed) {
        SCOPED_TRACE(formatText("seed %d", seed));
        SharingWorld all(seed);
        Random random(seed);
        // guest() returns when the card already takes taps, so "Allow" counts even as the first
        // step.
        const SimulatedThing thing = all.guest();
        std::vector<Task> steps{[&] { std::ignore = all.screen.tap("Allow"); },
                                [&] { random.below(2) ? thing.program.kill() : thing.type("done"); }};
        // Half of the seeds let the guest go before the tap. In a third of them the home button is
        // pressed too, before, between or after the two steps.
        if (random.below(2)) std::swap(steps[0], steps[1]);
        if (random.below(3) == 0)
            steps.insert(steps.begin() + random.below(3), [&] { std::ignore = all.screen.pressHomeButton(); });
        for (const Task& step : steps) {
            step();
            // Half of the pauses are zero, so that steps also follow each other directly. The
            // others last up to 499 ms.
            all.world.advance(random.below(2) * random.below(500) * 1ms);
        }
        all.world.advance(45s);
        EXPECT_LE(all.usageRecords("PasswordSharing").size(), 1u);
        // Holds in both directions: success is recorded exactly when the key was saved. A card
        // that ended without a "Done" event counts as an error, and then there must be no key.
        EXPECT_EQ(all.lastEvent("Done").get("errorCode", 1) == 0, all.savedKey() == CardWorld::wifiKey);
        if (!all.screen.alerts().empty()) {
            EXPECT_EQ(all.screen.topPage(), "doneUI");
            all.close();
        }
        EXPECT_THAT(all.leftovers(), IsEmpty());
        thing.program.kill();
        all.phone.turnScreenOffAndOn();
        // guest() itself expects a card with "Allow", so this checks that the phone still reacts
        // to the next guest.
        all.guest();
    }
}

}  // namespace
