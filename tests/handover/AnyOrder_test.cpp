// Three devices of one account and a stranger offer, take and join, while a seed cuts them off, puts them to sleep,
// signs them out, resets their keys, restarts their daemons, fills their keychains and turns the day, and misfortunes
// befall them.
//
// SEEDS=4711 plays that seed alone, SEEDS=1-5000 all of these; TEST_LOG=1 shows the logs.

#include <gtest/gtest.h>

#include <csignal>
#include <deque>

#include "Daemon/kinhop/SDActivityEncryptionManager.h"
#include "Daemon/kinhop/TestKeychain.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/LockFacts.h"
#include "platform/settings/ManagedFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/testing/Misfortunes.h"
#include "platform/testing/Seeds.h"
#include "platform/values/Text.h"
#include "platform/wifi/WiFiFacts.h"
#include "tests/handover/HandoverWorld.h"

namespace {

using Counts = std::map<std::string, int>;

// One seeded run: 60 random steps, then a calm phase, then the final checks. The first user is the
// phone that shares its connection, and the last is the stranger on another account. Steps only
// start things and note times and requests; whether each request ended well is judged at the end
// by checkEnds.
class HandoverRun : HandoverWorld {
public:
    HandoverRun(std::uint64_t seed, Counts& counts) : HandoverWorld(seed), counts_(counts), random_(seed) {
        // Every third seed sets this preference, seed 0 among them, which is also the seed of the
        // reference run in play.
        const Dictionary preferences{{"DisableKinvaleAffinorPayloads", seed % 3 == 0}};
        for (const char* name : {"Phone", "Desk", "Tablet"}) users_.emplace_back(addConveyd(name, "kim", preferences));
        users_.emplace_back(addConveyd("Stranger", "sam"));
        giveConnection(phone());
        for (User& user : users_) user.scanner.emplace(user.device);
        misfortunes_.emplace(world, std::vector{facts::accountTopic, facts::managedTopic, facts::radioTopic,
                                                facts::screenTopic, facts::wifiTopic});
        misfortunes_->alsoHit(ether.stateFolder, [this] { ether.kill(); });
    }

    void play() {
        for (int step = 0; step < 60; ++step) {
            // The acting user is any of the four, but the other is one of the first three, so
            // nobody takes from the stranger or is cut off from it by choice.
            act(users_[random_.below(users_.size())], users_[random_.below(3)]);
            noteWhoIsLeft();
            notePermissions();
            // Two steps in three take no time, so that several acts meet in the same instant. The
            // rest last from 0 to 7.9 seconds.
            world.advance(random_.below(3) ? 0s : 100ms * random_.below(80));
            checkCounters();
            // Only the phone is given a connection, so its permission alone decides whether a
            // hotspot may be advertised.
            if (isForbidden(users_[0], facts::hotspotAllowed)) {
                EXPECT_EQ(ether.advertisements(bluetooth::Kind::tetheringSource).size(), 0u);
            }
        }
        calmDown();
        checkStandingOffers();
        // Made once per process and shared by all seeds: a world that went through no steps at
        // all. What afterwards returns must therefore not depend on the seed, the preference or
        // the number of texts offered so far.
        static const Texts inAKindWorld = HandoverRun(0, counts_).afterwards();
        EXPECT_EQ(afterwards(), inAKindWorld);
        checkEnds();
    }

private:
    struct User {
        explicit User(TestDevice& device) : device(device) {}

        TestDevice& device;
        std::optional<OfferingApp> offerer;
        std::optional<ScanningApp> scanner;
        std::optional<BrowsingApp> browser;
        bool offerStands = false;  // neither sleep nor a reset has ended it
    };
    // Kept until checkEnds, since an answer may arrive many steps after the request. The asker
    // tells whether a missing answer is excused, and success is the one answer that counts as
    // reaching the goal.
    struct Request {
        const TestProgram* asker;
        std::string kind, success;
        std::shared_ptr<Texts> answers;
    };

    TestDevice& phone() { return users_[0].device; }
    bool isStranger(const User& user) const { return &user == &users_.back(); }

    template <class App>
    static void quit(std::optional<App>& app) {
        if (app) app->program.kill();
        app.reset();
    }

    void offer(User& user, const std::string& text) {
        if (!user.offerer) user.offerer.emplace(user.device);
        user.offerer->offer(text);
        user.offerStands = true;
    }

    void join(User& user) {
        if (!user.browser) user.browser.emplace(user.device);
        const auto answers = user.browser->join(phone());
        requests_.push_back({&user.browser->program, "join", "joined", answers});
    }

    // The app answers with the very text that was asked for, so the text is also the answer that
    // means success. The request gives up after 6 seconds.
    void take(User& user, User& other, const std::string& text) {
        requests_.push_back({&user.scanner->program, "take", text, user.scanner->request(other.device, text, 6)});
    }

    // A power cut ends the apps, and their users open them again.
    void noteWhoIsLeft() {
        // The scanner is opened again at once because act and checkStandingOffers use it without
        // asking whether it is there. The other two apps stay closed until the next offer or join.
        for (User& user : users_) {
            if (user.offerer && !user.offerer->program.running()) user.offerer.reset();
            if (user.browser && !user.browser->program.running()) user.browser.reset();
            if (!user.scanner->program.running()) user.scanner.emplace(user.device);
            if (Facts(user.device.device).get(facts::asleep)) user.offerStands = false;
        }
    }

    // Keeps the moment since which a permission has been refused without a break. try_emplace
    // leaves an earlier moment alone: refused at 5 s and still refused at 12 s, it stays at 5 s,
    // while one step with the permission granted removes it.
    void notePermissions() {
        for (const User& user : users_)
            for (const Fact<bool>* permission : {&facts::handoverAllowed, &facts::hotspotAllowed})
                if (Facts(user.device.device).get(*permission))
                    forbiddenSince_.erase({&user, permission});
                else
                    forbiddenSince_.try_emplace({&user, permission}, world.engine.now());
    }

    // For longer than a program may need that cannot read it at once.
    bool isForbidden(const User& user, const Fact<bool>& permission) const {
        const auto since = forbiddenSince_.find({&user, &permission});
        return since != forbiddenSince_.end() && world.engine.now() - since->second > 10s;
    }

    static void lock(TestDevice& device, bool isLocked) {
        device.setFact(facts::uiLocked, isLocked);
        device.setFact(facts::lockState, isLocked ? facts::bagLocked : facts::bagUnlocked);
    }

    void signIn(User& user, bool in = true) {
        user.device.setFact(facts::accountName, !in ? "" : isStranger(user) ? "sam" : "kim");
    }

    void reset(User& user) {
        conveydOf(user.device).signal(SIGUSR1);
        user.offerStands = false;
    }

    // Most mishaps are over soon, so that things also go well.
    void act(User& user, User& other) {
        TestDevice& device = user.device;
        const bool mishap = random_.below(3) == 0;
        // If the other has an offer, its real text is wanted three times in four. Otherwise the
        // request is for a text that nobody offers, which the app refuses.
        const std::string wanted = other.offerer && random_.below(4) ? other.offerer->text() : "other";
        // The width of a range is its weight: offers take 5 of 28 draws, takes 4, and the default
        // is left with 27 alone. A new case needs a higher bound as well, or it eats into the
        // clock changes.
        switch (random_.below(28)) {
            case 0 ... 4: return offer(user, "text " + std::to_string(++lastText_));
            // The number makes each text unique within the run, and the word in front lets
            // checkStandingOffers and checkEnds tell a real text from noise or an error.
            case 5: return user.offerer && !mishap ? user.offerer->offer("") : quit(user.offerer);
            case 6 ... 9: return take(user, other, wanted);
            case 10: return join(user);
            case 11: return void(control(device, [](WiFiControl& wifi, auto done) { wifi.leave(done); }));
            // A device is not cut off from itself, so a mishap that draws the same user twice ends
            // in joinAll too.
            case 12: return mishap && &user != &other ? cut(device, other.device) : joinAll();
            case 13: return device.setFact(facts::bluetooth, !mishap);
            case 14: return device.setFact(facts::asleep, mishap);
            case 15: return reset(user);
            case 16 ... 17: return conveydOf(device).restart();
            case 18: return setKeychainRefusesWrites(device, !mishap);
            case 19: return lock(device, mishap);
            case 20 ... 21: return device.setFact(facts::handoverAllowed, !mishap);
            case 22 ... 24: return misfortunes_->strike();
            case 25: return signIn(user, !mishap);
            case 26: return void(setSwitch(device, mishap));
            // The clock only moves forward here, by at most a second less than a day.
            default: return world.engine.setWallTime(world.engine.wallTime().plusSeconds(random_.below(86400)));
        }
    }

    // What is on the air was sealed with its sender's present key, and it says which of the texts it holds.
    void checkCounters() {
        for (const Bytes& bytes : ether.advertisements(bluetooth::Kind::activity)) {
            int senders = 0;
            for (const User& user : users_) {
                if (!user.offerer) continue;
                SDActivityDecryptionKey key{conveydOf(user.device).run([] {
                    return SDActivityEncryptionManager::sharedEncryptionManager()->encryptionKey();
                })};
                const auto opened = key.decrypt(SDActivityAdvertisementFromData(bytes));
                const std::string& text = user.offerer->text();
                // An empty text is advertised as no payload, so nullopt is the match for it. Other
                // texts are compared in the padded form in which they are sent.
                if (!opened || SDAdvertismentPayloadFromActivityAdvertisement(*opened) !=
                                   (text.empty() ? std::nullopt : std::optional(OfferingApp::bytesOf(text))))
                    continue;
                ++senders;
                EXPECT_FALSE(isForbidden(user, facts::handoverAllowed)) << user.device.name;
                // The first bytes seen for a key and counter are stored, and later ones must be
                // identical. The same advertisement may stay on the air over many steps, but a
                // second content under the same counter fails.
                EXPECT_EQ(sealed_.try_emplace({toHex(key.keyData), key.lastUsedCounter}, bytes).first->second, bytes);
            }
            // None would mean an outdated key or a text that is no longer offered, and two that
            // the sender cannot be told.
            EXPECT_EQ(senders, 1);
        }
    }

    void calmDown() {
        misfortunes_->endAll();
        // Runs while a sleeping device still sleeps, so that its offer is marked as ended before
        // the facts below wake it.
        noteWhoIsLeft();
        joinAll();
        for (User& user : users_) {
            signIn(user);
            user.device.setFact(facts::bluetooth, true);
            user.device.setFact(facts::asleep, false);
            user.device.setFact(facts::handoverAllowed, true);
            setKeychainRefusesWrites(user.device, false);
            lock(user.device, false);
            setSwitch(user.device, false);
        }
        // After a full disk messages are tried again within a minute, and then a key is asked for anew.
        world.advance(2min);
    }

    // Without the next offer, a device that had an old key may have taken noise for a text (see afterwards).
    void checkStandingOffers() {
        for (const User& user : users_)
            for (const User& other : users_) {
                if (&user == &other || isStranger(user) || isStranger(other) || !other.offerStands) continue;
                const std::string heard = user.scanner->lastHeardOf(other.device);
                // Hearing nothing is excused only if the device's log says that it took an
                // advertisement for another kind. A text that does not start like an offered one
                // is noise from a wrong key.
                const bool isNoise = heard.empty() ? user.device.log->contains("it is for default pair only")
                                                   : !heard.starts_with("text");
                if (other.offerer && !isNoise) {
                    EXPECT_EQ(heard, other.offerer->text()) << user.device.name << " hears " << other.device.name;
                }
            }
    }

    void checkEnds() {
        for (const Request& request : requests_) {
            // Silence is excused only when the asking program has ended. One that still runs must
            // have exactly one answer, neither none nor two.
            if (request.answers->empty() && !request.asker->running()) continue;
            ASSERT_EQ(request.answers->size(), 1u) << request.kind;
            const std::string& answer = request.answers->front();
            // An error is a fair end, but another text is not: whoever asks for "text 3" may get
            // "app 7", never "text 4".
            EXPECT_TRUE(answer == request.success || !answer.starts_with("text")) << answer;
            // Details in brackets are cut off, so that errors of one code are counted together; an
            // answer without brackets is kept whole.
            ++counts_[request.kind + " " +
                      (answer == request.success ? "succeeds" : answer.substr(0, answer.find(" (")))];
        }
    }

    // What they hear, take and join from then on, and what is left of it.
    Texts afterwards() {
        // A key that is out of date passes the tag once in 256 times, and then the next offer mends it.
        for (int round = 0; round < 2; ++round) {
            // Gives "text P0", "text D0" and so on, then the same with 1. The names need different
            // initials to keep the texts apart, and lastText_ is left out because it differs
            // between runs.
            for (User& user : users_) offer(user, formatText("text %c%d", user.device.name.front(), round));
            world.advance(7s);
        }
        Texts all;
        for (User& user : users_)
            for (const User& other : users_) {
                // Every pair is asked, a device with itself included, and each has an offerer
                // since the rounds above.
                const auto taken = user.scanner->request(other.device, other.offerer->text());
                world.settle();
                all.push_back(formatText("%@ hears \"%@\" from %@ and takes %@", user.device.name,
                                         user.scanner->lastHeardOf(other.device), other.device.name,
                                         ::join(*taken, ", ")));
            }
        BrowsingApp app(users_[1].device);
        const auto joined = app.join(phone());
        world.advance(2s);
        all.push_back(::join(*joined, ", "));
        app.program.kill();

        for (User& user : users_) {
            quit(user.offerer), quit(user.scanner), quit(user.browser);
            control(user.device, [](WiFiControl& wifi, auto done) { wifi.leave(done); });
        }
        // Gives whatever outlives its app time to end before the assertions, the hotspot and the
        // records are read.
        world.advance(100s);
        for (const User& user : users_) {
            const WiFiStatus wifi = wifiStatus(user.device);
            all.push_back(formatText("%@: %d assertions, hotspot %d %d %d, on \"%@\"%@", user.device.name,
                                     assertionsOf(user.device), wifi.hotspotPossible, wifi.hotspotSwitch,
                                     wifi.hotspotUp, wifi.network, holdsRecords(user.device) ? ", and a record" : ""));
        }
        all.push_back(formatText("%d advertise, %d scan", ether.advertisements().size(), ether.scannerCount()));
        return all;
    }

    Counts& counts_;
    Random random_;
    // Filled by the constructor alone: forbiddenSince_ uses the addresses of the users as keys,
    // and isStranger compares with the last one.
    std::deque<User> users_;
    std::vector<Request> requests_;
    std::map<std::pair<std::string, int>, Bytes> sealed_;  // by key and counter
    std::map<std::pair<const User*, const FactInfo*>, Instant> forbiddenSince_;
    int lastText_ = 0;
    std::optional<Misfortunes> misfortunes_;  // once the devices are there
};

TEST(AnyOrder, NoCounterRepeatsEveryRequestEndsOnceAndNothingIsLeft) {
    const Seeds seeds(8);
    Counts counts;
    for (std::uint64_t seed = seeds.first; seed <= seeds.last; ++seed) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        HandoverRun(seed, counts).play();
    }
    for (const auto& [end, count] : counts) std::printf("%6d %s\n", count, end.c_str());
    // A short range of seeds can miss a rare end by chance, so the ends below are demanded only of
    // a range that is long enough.
    if (!seeds.enoughForAllEnds) return;
    for (const char* end :
         {"take succeeds", "take app 7", "take POSIX 60", "take POSIX 65", "join succeeds", "join POSIX 51"})
        EXPECT_GT(counts[end], 0) << "no seed reaches \"" << end << '"';
}

}  // namespace
