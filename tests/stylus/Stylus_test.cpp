/*
 * Runs the tablet's stylus pairing in a simulated world and checks what it shows and whom it
 * pairs. A test attaches a simulated stylus through a scripted terminal, while StylusProbe objects
 * take the places of the card and the pill and note the calls they get. The world's clock is moved
 * by hand, so open(), attach() and tell() end with a second in which the daemons can act.
 * Expectations then read the noted calls, the paired things and the tablet's log.
 */
#include <gtest/gtest.h>

#include "Daemon/stylus-setup/SDR509SetupAgent.h"
#include "notewaved/Notewaved.h"
#include "platform/notices/DistributedCenter.h"
#include "platform/plinthos/HomeFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/testing/Seeds.h"
#include "tests/nearby/NearbyWorld.h"
#include "tests/probe/StylusProbe.h"
#include "tests/screen/TestScreen.h"
#include "tools/air/things/Kinds.h"
#include "tools/cli/ScriptedTerminal.h"
#include "wardend/Wardend.h"

namespace {

using Texts = std::vector<std::string>;

// Written as 32 hex digits. A stylus that brings this data waits for a tap; shorter and longer
// values fail.
const std::string sixteenBytes = "000102030405060708090a0b0c0d0e0f";

// A new tablet whose cards are held, with a pill that is up.
struct Tablet : NearbyWorld {
    struct Interface {
        TestProgram& program;
        StylusProbe& probe;
        std::shared_ptr<Texts> calls;

        // Empties the list as well, so a test sees just the calls since it last looked.
        Texts take() { return std::exchange(*calls, {}); }
        void tap() {
            program.run([&] { probe.observer.pairTapped(); });
        }
    };

    explicit Tablet(std::uint64_t seed = 0) : NearbyWorld(seed) {}

    TestDevice& makeTablet() {
        TestDevice& device = addDevice("Tablet", {"tablet"});
        device.setFact(facts::holdCards, true);
        device.install(builtManifest("com.velmar.wardend"), startWardend);
        return device;
    }

    Interface open(const std::string& identifier) {
        TestProgram& program = tablet.client({.identifier = identifier});
        const auto calls = std::make_shared<Texts>();
        auto probe = program.run([&] {
            return std::make_shared<StylusProbe>([calls](const std::string& call) { calls->push_back(call); });
        });
        // The program keeps the probe and the Interface merely refers to it, so tap() needs a
        // program that still runs.
        const Interface opened{program, *program.keep(std::move(probe)), calls};
        world.advance(1s);
        return opened;
    }
    Interface openCard() { return open("com.velmar.Cardstage"); }

    std::shared_ptr<ScriptedTerminal> attach(const std::string& name, const Arguments& options = {}) {
        const auto terminal = std::make_shared<ScriptedTerminal>();
        addDevice(name + "'s computer").client().run([&] {
            Program::current().publish<Terminal>(terminal);
            const auto stylus = std::make_shared<things::Simulation>(things::Body::Setting{name, idOf(tablet)});
            Program::current().publish<things::Simulation>(stylus);
            *stylus->start(**things::kindNamed("stylus"), options);
        });
        world.advance(1s);
        return terminal;
    }
    void tell(ScriptedTerminal& stylus, const std::string& line) {
        stylus.type(line);
        world.advance(1s);
    }

    // Through the card, which is then closed.
    std::shared_ptr<ScriptedTerminal> pairFirst() {
        const auto stylus = attach("Own");
        // The card connects once, which is enough to pair this stylus without a tap, and is then
        // killed and closed. Taking the pill's calls at the end gives the test an empty list to
        // start from.
        openCard().program.kill();
        closeCard();
        tell(*stylus, "detach");
        pill.take();
        return stylus;
    }
    void closeCard() {
        const auto number = screen.alerts().at(0).get("number", std::uint64_t{0});
        *screen.perform([&](auto& home, auto done) { home.dismissAlert(number, done); });
    }

    // Three answers matter: a null value when nothing is stored, false after the defaults are
    // erased, true after they are set.
    Value wasEducated() {
        return tablet.run([] { return r509Default::get(r509Default::hasEverShownEduUI); });
    }
    Texts paired() {
        Texts names;
        for (const auto& thing : bluetooth::PairedThings(tablet.device).all()) names.push_back(thing.name);
        return names;
    }

    // The order of these members counts: the screen and conveyd are set up on the tablet, and
    // open() for the pill uses the tablet and lets a second pass, so it comes last.
    TestDevice& tablet = makeTablet();
    TestScreen screen{tablet};
    TestProgram& conveyd = installNearby(tablet, {addStylusRows});
    Interface pill = open("com.velmar.Vuvidir.Pillglass");
};

struct Stylus : testing::Test, Tablet {};

TEST_F(Stylus, SixteenBytesWaitForTheTapAndFiftySecondsEndTheSession) {
    const auto stylus = attach("Own", {"--data", sixteenBytes});
    Interface card = openCard();
    // Some 47 seconds after the attach, counting the one second each in attach() and openCard(),
    // the session still waits; five more take it past fifty and it fails. The late tap then pairs
    // nothing.
    world.advance(45s);
    EXPECT_EQ(card.take(), (Texts{"showPairingStarted", "showPairConsentPrompt"}));
    world.advance(5s);
    EXPECT_EQ(card.take(), Texts{"showPairingFailure"});
    card.tap();
    EXPECT_EQ(paired(), Texts{});

    closeCard();
    tell(*stylus, "attach");
    Interface next = openCard();
    card.program.kill();  // an old card may go after its successor has come
    EXPECT_EQ(paired(), Texts{});
    next.tap();
    world.advance(1s);
    EXPECT_EQ(next.take().back(), "showPairingSuccess");
    EXPECT_TRUE(stylus->takeOutput().ends_with("paired with the passkey 462976.\n"));
}

TEST_F(Stylus, DataOfAnyOtherLengthPairsNothing) {
    // Lengths of 0, 1 and 20 bytes; the last adds four bytes to a valid sixteen.
    for (const std::string& data : Texts{"", "00", sixteenBytes + "10111213"}) {
        attach("Odd" + data, {"--data", data});
        EXPECT_EQ(openCard().take(), (Texts{"showPairingStarted", "showPairingFailure"}));
        EXPECT_EQ(paired(), Texts{});
        closeCard();
    }
}

TEST_F(Stylus, AWrongKeyFails) {
    // A second client on the tablet that scans, connects and asks to pair, each step started by
    // the callback of the one before. It answers with the right bytes but a passkey one too high:
    // 462977, where the first test sees 462976 for the same data.
    struct Central final : bluetooth::CentralManagerDelegate, bluetooth::PairingAgentDelegate {
        using Peer = const bluetooth::PeripheralRef&;
        void centralManagerDidUpdateState() override { manager.scanForPeripherals(); }
        void didDiscoverPeripheral(Peer peer) override { manager.connectPeripheral(peer); }
        void didConnectPeripheral(Peer peer) override {
            manager.sharedPairingAgent.delegate = this;
            manager.sharedPairingAgent.pairPeer(peer);
        }
        void peerDidRequestPairing(Peer peer, bluetooth::PairingType) override {
            manager.sharedPairingAgent.respondToPairingRequest(peer, {{*fromHex(sixteenBytes), 462977}});
        }
        void peerDidFailToCompletePairing(Peer, const Error& error) override { failure = error; }
        void didDisconnectPeripheral(Peer) override {}
        void didFailToConnectPeripheral(Peer, const Error&) override {}
        void peerDidCompletePairing(Peer) override {}
        void peerDidUnpair(Peer) override {}

        Error failure;
        bluetooth::CentralManager manager{*this, Program::current().mainQueue};
    };
    const auto stylus = attach("Own", {"--data", sixteenBytes});
    openCard();
    const Central& guesser = *tablet.run([] { return keepInProgram(std::make_shared<Central>()).get(); });
    world.advance(1s);
    EXPECT_TRUE(guesser.failure.is(posix::domain, posix::accessDenied));
    EXPECT_TRUE(stylus->takeOutput().ends_with("the key was wrong.\n"));
    EXPECT_EQ(paired(), Texts{});
}

TEST_F(Stylus, ACardThatNeverConnectedGoesWithItsSession) {
    const auto stylus = attach("Own");
    // The card is up but no program stands behind it, as openCard() was not called; the end of the
    // session must take it away.
    EXPECT_EQ(screen.alerts().size(), 1u);
    tell(*stylus, "detach");
    EXPECT_EQ(screen.alerts().size(), 0u);
}

TEST_F(Stylus, ClosingTheCardOfTheLastStylusSparesTheNext) {
    attach("Own");
    openCard();
    attach("Next", {"--data", sixteenBytes});
    // The second stylus is handled in the pill while the first one's card is still up. Closing
    // that card must not end the session that waits for the pill's tap.
    EXPECT_EQ(pill.take().back(), "showPairConsentPrompt");
    closeCard();
    pill.tap();
    world.advance(1s);
    EXPECT_EQ(paired(), Texts{"Next"});
    EXPECT_EQ(pill.take().back(), "showSubsequentPairSuccess");
}

TEST_F(Stylus, TheOwnOneOnlyShowsItsChargeAlsoWhenLocked) {
    const auto stylus = pairFirst();
    tablet.setFact(facts::uiLocked, true);
    tablet.setFact(facts::screenOn, false);
    EXPECT_EQ(pill.take().at(0), "stopUIService");
    tablet.setFact(facts::orientation, "upside-down");
    tell(*stylus, "attach");
    world.advance(2s);
    EXPECT_EQ(pill.take(), (Texts{"showChargingStatus", "showSubsequentPairSuccess"}));
    EXPECT_EQ(pill.probe.shownLevel, 0.8);
    EXPECT_EQ(pill.probe.edge, SFR509UIProtocol::left);
    EXPECT_EQ(tablet.log->count("Finished!!!"), 2);
}

TEST_F(Stylus, AStrangersOnALockedTabletCostsNoPairing) {
    pairFirst();
    tablet.setFact(facts::uiLocked, true);
    attach("Stranger");
    // While locked, the tablet asks to be unlocked and keeps the old pairing; the stranger
    // replaces it within a second of the unlock.
    EXPECT_EQ(pill.take().back(), "showUnlockPrompt");
    EXPECT_EQ(paired(), Texts{"Own"});
    tablet.setFact(facts::uiLocked, false);
    world.advance(1s);
    EXPECT_EQ(paired(), Texts{"Stranger"});
}

TEST_F(Stylus, OneThatIsNotFoundCostsAPairingOnlyIfItIsKnownToBeAnother) {
    const auto own = pairFirst();
    // Empties the record under the paired ID, so the tablet cannot tell whether the stylus it
    // fails to find is another one. The old pairing therefore stays until the link is back.
    tablet.run([] { r509Default::set(r509Default::get(r509Default::pairedID).to<std::string>().value(), {}); });
    cut(tablet, ether::ServiceID::air);
    const auto next = attach("Next");
    EXPECT_EQ(paired(), Texts{"Own"});
    joinAll();
    world.advance(1s);
    EXPECT_EQ(paired(), Texts{"Next"});

    tell(*next, "detach");
    // Here the record of Next is intact, so Own is known to be another one and the pairing goes,
    // although Own cannot be reached.
    cut(tablet, ether::ServiceID::air);
    tell(*own, "attach");
    world.advance(2s);
    EXPECT_EQ(paired(), Texts{});
}

TEST_F(Stylus, WaitsForTheCameraAndForBluetoothAndOutlastsANewAddress) {
    tablet.setFact(facts::bluetooth, false);
    tablet.setFact(facts::displayLayout, Array{"com.velmar.camera"});
    attach("Own");
    EXPECT_EQ(screen.alerts().size(), 0u);
    tablet.setFact(facts::displayLayout, Array{});
    // The test does not turn Bluetooth on again, yet the tap must pair.
    Interface card = openCard();
    EXPECT_EQ(card.take(), (Texts{"showPairingStarted", "showPairConsentPrompt"}));
    card.tap();
    world.advance(1s);
    EXPECT_EQ(paired(), Texts{"Own"});

    attach("Next", {"--data", sixteenBytes});
    // The address changes while the consent prompt waits. The attach is replayed, and a tap
    // afterwards must still pair.
    tablet.setFact(facts::bluetoothAddress, "0A:1B:2C:3D:4E:5F");
    world.advance(3s);
    EXPECT_TRUE(tablet.log->contains("replayAttachEvent: true"));
    pill.tap();
    world.advance(1s);
    EXPECT_EQ(paired(), Texts{"Next"});
    // pairedID holds the name of a second key, and the stylus's record lies under that one; a null
    // there would mean a pairing without its record.
    const auto unit = [] { return r509Default::get(*r509Default::get(r509Default::pairedID).to<std::string>()); };
    EXPECT_FALSE(tablet.run(unit).isNull());
}

TEST_F(Stylus, UnderAClosedCoverItPairsUnseen) {
    tablet.setFact(facts::coverClosed, true);
    attach("Own");
    EXPECT_EQ(paired(), Texts{"Own"});
    EXPECT_EQ(screen.alerts().size() + pill.take().size(), 0u);
    EXPECT_EQ(wasEducated(), Value());
}

TEST_F(Stylus, ANewAddressBringsNoCardUnderAClosedCover) {
    tablet.setFact(facts::coverClosed, true);
    attach("Own", {"--data", sixteenBytes});
    tablet.setFact(facts::bluetoothAddress, "0A:1B:2C:3D:4E:5F");
    world.advance(3s);
    EXPECT_TRUE(tablet.log->contains("replayAttachEvent: true"));
    EXPECT_EQ(screen.alerts().size() + pill.take().size(), 0u);
}

TEST_F(Stylus, WhicheverWerePairedBeforeOneRemains) {
    // Added straight to the list, without a session; the new pairing must remove it all the same.
    tablet.run([] { *bluetooth::PairedThings().add({.identifier = {{1}}, .name = "Old", .tags = {"Quillo509"}}); });
    attach("Own");
    openCard();
    EXPECT_EQ(paired(), Texts{"Own"});
}

TEST_F(Stylus, DebugNotificationsCountOnlyOnAnInternalBuild) {
    tablet.install(builtManifest("com.velmar.notewaved"), notewavedMain);
    const auto post = [&](const char* name) {
        pill.program.run([&] { DistributedCenter::current()->post(name); });
        world.advance(3s);
    };
    conveyd.restart();
    const auto stylus = attach("Own", {"--data", sixteenBytes});
    openCard();
    post("sharing.simulateR509TapToPair");
    EXPECT_EQ(paired(), Texts{});

    tablet.setFact(facts::internalBuild, true);
    // The restart lets conveyd start on a build that is now internal; the same notice that did
    // nothing above then stands in for the tap.
    conveyd.restart();
    tell(*stylus, "attach");
    openCard();
    post("sharing.simulateR509TapToPair");
    EXPECT_EQ(paired(), Texts{"Own"});
    post("sharing.eraseR509Defaults");
    EXPECT_EQ(paired(), Texts{});
    EXPECT_EQ(wasEducated(), Value(false));
    post("sharing.setR509Defaults");
    EXPECT_EQ(wasEducated(), Value(true));
    EXPECT_EQ(conveyd.exitStatuses().back(), 0);
}

TEST(StylusInAnyOrder, AtMostOneIsPairedAndTheLastAttachSucceeds) {
    const Seeds seeds(6);
    for (std::uint64_t seed = seeds.first; seed <= seeds.last; ++seed) {
        SCOPED_TRACE(seed);
        Tablet run(seed);
        Random random(seed);
        // The braces run left to right: Own is paired and detached before Other comes.
        const std::shared_ptr<ScriptedTerminal> styluses[] = {run.pairFirst(), run.attach("Other")};
        for (int step = 0; step < 25; ++step) {
            const bool coin = random.number() % 2;
            // Attaching is listed twice and so comes up in two of seven draws. coin picks the
            // stylus or the new state, and also whether conveyd is restarted or ether is killed.
            const Task events[] = {
                [&] { styluses[coin]->type("attach"); },
                [&] { styluses[coin]->type("attach"); },
                [&] { styluses[coin]->type("detach"); },
                [&] { run.tablet.setFact(facts::uiLocked, coin); },
                [&] { run.tablet.setFact(facts::screenOn, coin); },
                [&] { run.tablet.setFact(facts::bluetooth, coin); },
                [&] { coin ? run.conveyd.restart() : run.ether.kill(); },
            };
            events[random.number() % std::size(events)]();
            // At most 399 ms, less than the second that tell() waits, so an event can land in the
            // middle of the last one's work.
            run.world.advance(random.number() % 400 * 1ms);
            ASSERT_LE(run.paired().size(), 1u);
        }
        // The lock and Bluetooth, which could hold up a pairing, are put right first, and ten
        // seconds let older events run out; then the last attach must win.
        run.tablet.setFact(facts::uiLocked, false);
        run.tablet.setFact(facts::bluetooth, true);
        run.world.advance(10s);
        run.tell(*styluses[0], "attach");
        run.world.advance(5s);
        EXPECT_EQ(run.paired(), Texts{"Own"});
    }
}

}  // namespace
