/*
 * Runs the daemon in a simulated world with a phone and client programs, and checks start-up
 * order, settings, signals, diagnostics, account requests and assertions. The fixture installs the
 * daemon with rows made by the test; its fake features write to a shared list of notes, whose
 * order many tests compare. Calls are made inside a program with run(), and world.settle() lets
 * their asynchronous results arrive before they are read.
 */
#include <gtest/gtest.h>

#include <csignal>

#include "Daemon/core/ClientAssertions.h"
#include "Daemon/core/ClientRequestsAccount.h"
#include "Daemon/core/DaemonEntry.h"
#include "Daemon/core/TestConveyd.h"
#include "Daemon/status/Preferences.h"
#include "Daemon/status/StatusNames.h"
#include "platform/launch/NotifyName.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/queues/Signals.h"
#include "platform/settings/Defaults.h"
#include "platform/settings/DeviceFacts.h"
#include "vuvidir/Errors.h"
#include "vuvidir/Names.h"
#include "vuvidir/SFClient.h"

namespace {

using Texts = std::vector<std::string>;

// A feature that notes what the daemon does to it. Each later call is checked to be on the queue
// given to activate(), which must therefore be stored before the first note.
struct NotingComponent : Component {
    NotingComponent(std::string_view name, Texts& notes) : name(name), notes(notes) {}

    void activate(const std::shared_ptr<Queue>& ownQueue) override {
        queue = ownQueue;
        note(queue == SFMainQueue() ? "on main" : "beside main");
    }
    void prefsChanged() override { note("prefs"); }
    std::string state(StateLevel level) override {
        queue->assertCurrent();
        return name + (level == StateLevel::brief ? " brief" : " full");
    }
    void note(const std::string& what) {
        queue->assertCurrent();
        notes.push_back(name + " " + what);
    }

    const std::string name;
    Texts& notes;
    std::shared_ptr<Queue> queue;
};

struct FakeAccountAgent : AccountRequestProvider {
    // The comma operator counts the call before the value is made, so calls tells whether a
    // request got as far as the agent.
    Value accountForVelmarID(const std::string& velmarID) override { return ++calls, Value("account of " + velmarID); }
    Value myAccount() override { return ++calls, Value(); }
    void personInfoWithEmailOrPhone(const std::string& who, std::function<void(Value, Error)> completion) override {
        ++calls;
        completion("person " + who, {});
    }
    void requestWithInfo(const Dictionary& info, std::function<void(Dictionary, Error)> completion) override {
        ++calls;
        completion(info, {});
    }
    Dictionary statusInfo() override { return ++calls, Dictionary{{"state", 1}}; }

    int calls = 0;
};

struct Conveyd : testing::Test {
    Feature feature(std::string_view name, Phase phase, int order, std::function<bool()> wanted = {}) {
        return {name, phase, order, wanted, [this, name] { return std::make_shared<NotingComponent>(name, notes); }};
    }
    // The rows stand out of start order, so the right sequence of notes shows that phase and then
    // order decide. "absent" makes no object and must not upset the features around it.
    TestProgram& startWithFeatures() {
        return installConveyd(phone, {[this](CoreRegistry& registry) {
                                  registry.features = {feature("stylus", Phase::last, 0),
                                                       feature("prox", Phase::serverAgent, 0),
                                                       feature("beaming", Phase::start, 20, isNoAudioAccessory),
                                                       {"absent", Phase::start, 15, {}, [] { return nullptr; }},
                                                       feature("unlock", Phase::start, 10)};
                              }});
    }
    SFClient& clientIn(TestProgram& program) {
        return *program.keep(program.run([] { return std::make_shared<SFClient>(); }));
    }
    std::string show(TestProgram& program, const std::string& what) {
        std::string shown;
        SFClient& client = clientIn(program);
        program.run([&] { client.diagnosticShow(what, [&](std::string text, Error) { shown = text; }); });
        world.settle();
        return shown;
    }
    Texts askAboutAccounts(TestProgram& program) {
        Texts answers;
        const auto note = [&](const Value& result, const Error& error) {
            answers.push_back(error ? std::to_string(error.code) : result.description());
        };
        SFAccountRequests& account = clientIn(program).account();
        program.run([&] {
            account.accountForVelmarID("ada", note);
            account.myAccount(note);
            account.personInfoWithEmailOrPhone("bo", note);
            account.requestWithInfo({{"op", 2}}, note);
            account.statusInfo(note);
        });
        world.settle();
        return answers;
    }

    // Declared before the world and so destroyed after it, because features in the world hold a
    // reference to it.
    Texts notes;
    TestWorld world;
    TestDevice& phone = world.addDevice();
};

bool has(const std::string& text, std::string_view piece) { return text.find(piece) != text.npos; }

TEST_F(Conveyd, EndsWhileItsFactsOrDefaultsCannotBeReadAndStartsWithDamagedDefaults) {
    const Path defaults = phone.device.libraryFolder() / "Preferences" / (std::string(daemonDefaultsDomain) + ".plist");
    TestProgram& daemon = startWithFeatures();
    // A folder in the file's place makes it unreadable. The daemon must end before any feature
    // starts, so the notes stay empty; then the real file is put back for the next round.
    for (const Path& file : {phone.folder / "facts.plist", defaults}) {
        SCOPED_TRACE(file);
        const Path aside = file.native() + ".aside";
        rename(file, aside);
        create_directories(file);
        daemon.restart();
        world.settle();
        EXPECT_FALSE(daemon.running());
        EXPECT_EQ(notes, Texts());
        remove(file);
        rename(aside, file);
    }
    *replaceFile(defaults, toBytes("rubbish"));
    // No restart is asked for here: the daemon is running again within the minute, with defaults
    // it can read but not parse, and leaves their bytes as they were.
    world.advance(1min);
    EXPECT_TRUE(daemon.running());
    EXPECT_EQ(*readFile(defaults), toBytes("rubbish"));
}

TEST_F(Conveyd, StartsItsFeaturesInOrderAndThenSaysSo) {
    TestProgram& app = entitledClient(phone);
    // Watches before the daemon is installed, so the announcement cannot be missed. It lands in
    // the same list as the features' notes, which shows that it comes after them.
    app.keep(app.run([&] {
        return NotifyName(std::string(kSFDaemonStartedName)).observe(SFMainQueue(), [&] {
            notes.push_back("started");
        });
    }));
    startWithFeatures();
    world.settle();
    // Phase goes before order: "stylus" has order 0 but phase last, so it follows "beaming" with
    // 20.
    EXPECT_EQ(notes, (Texts{"unlock on main", "beaming on main", "prox on main", "stylus on main", "started"}));
}

TEST_F(Conveyd, AnAccessoryWithTheHighPriorityQueue) {
    phone.setFact(facts::deviceClass, "audio-accessory");
    phone.setPreference("highPriorityQueue", true);
    startWithFeatures();
    world.settle();
    // isNoAudioAccessory answers false here, so "beaming" is left out. With the preference on,
    // "prox" is given a queue other than the main one. The exchange empties the list for the next
    // comparison.
    EXPECT_EQ(std::exchange(notes, {}), (Texts{"unlock on main", "prox beside main", "stylus on main"}));

    phone.setPreference("highPriorityQueue", false);
    // The features are told of the change and none is activated again: "prox" keeps the queue it
    // has.
    EXPECT_EQ(notes, (Texts{"prox prefs", "unlock prefs", "stylus prefs"}));

    TestProgram& app = entitledClient(phone);
    EXPECT_EQ(show(app, "prox"), "prox full\n");
    // This client lacks kSFEntitlementDiagnostics, which the diagnosticShow row asks for, so no
    // text arrives.
    EXPECT_EQ(show(phone.client({.identifier = "plain", .entitlements = {{kSFEntitlementClient, true}}}), "prox"), "");
    EXPECT_EQ(show(app, "qdn"), "");
    // "ss" gives brief lines. "unlock" is a feature's name too, yet unlike "prox" it dumps the
    // others in full as well.
    const std::string brief = show(app, "ss"), full = show(app, "unlock");
    EXPECT_TRUE(has(brief, "prox brief\n") && has(brief, "unlock brief\n")) << brief;
    EXPECT_TRUE(has(full, "prox full\n") && has(full, "stylus full\n")) << full;
}

// The mode set before the first start is gone after it; the one set later survives the restart, so
// the reset is not repeated at every start.
TEST_F(Conveyd, ResetsTheDiscoverableModeOnce) {
    const Defaults defaults(daemonDefaultsDomain, phone.device);
    *defaults.set(kSFOperationDiscoverableModeKey, kSFOperationDiscoverableModeEveryone);
    TestProgram& daemon = phone.install(builtManifest("com.velmar.conveyd"), [] { startConveyd({}); });
    world.settle();
    EXPECT_FALSE(defaults.text(kSFOperationDiscoverableModeKey));

    *defaults.set(kSFOperationDiscoverableModeKey, kSFOperationDiscoverableModeOff);
    daemon.restart();
    EXPECT_EQ(defaults.text(kSFOperationDiscoverableModeKey), "Off");
}

TEST_F(Conveyd, TurnsSignalsIntoNotifications) {
    TestProgram& daemon = installConveyd(phone);
    daemon.keep(daemon.run([&] {
        return NotificationCenter::current()->observe("", nullptr,
                                                      [&](const auto& posted) { notes.push_back(posted.name); });
    }));
    world.settle();
    notes.clear();
    // Four signals give three notes: SIGTERM posts none and ends the daemon with status 0.
    for (const int signal : {dumpSignal(), SIGUSR1, SIGUSR2, SIGTERM}) daemon.signal(signal);
    EXPECT_EQ(notes, (Texts{std::string(kStatusDebugInfoRequested), std::string(kStatusResetStateRequested),
                            std::string(kStatusResetState2)}));
    EXPECT_EQ(daemon.exitStatuses(), std::vector{0});
}

TEST_F(Conveyd, ARequestFromAStartingFeatureWaitsForTheAgents) {
    // Runs in Phase::start, before the agent of Phase::serverAgent is published. The answer must
    // still be 0 and not kSFStatusNotPrepared, so the request has to wait until the client service
    // has started its agents.
    const auto startAsker = [this] {
        Program::current().shared<SFClient>()->account().statusInfo(
            [this](Dictionary, Error error) { notes.push_back(std::to_string(error.code)); });
        return nullptr;
    };
    const auto startAgent = [] {
        Program::current().publish<AccountRequestProvider>(std::make_shared<FakeAccountAgent>());
        return nullptr;
    };
    installConveyd(phone, {[=](CoreRegistry& registry) {
                       registry.features = {{.name = "asker", .make = startAsker},
                                            {.name = "account", .phase = Phase::serverAgent, .make = startAgent}};
                   }});
    world.settle();
    EXPECT_EQ(notes, Texts{"0"});
}

TEST_F(Conveyd, AccountRequestsReachTheAgentForEntitledClientsOnly) {
    TestProgram& daemon = installConveyd(phone);
    TestProgram& app = entitledClient(phone);
    EXPECT_EQ(askAboutAccounts(app), Texts(5, "-6720"));

    const auto agent = std::make_shared<FakeAccountAgent>();
    daemon.program().publish<AccountRequestProvider>(agent);
    // The entitlement is the text "yes", not a boolean. connectionHasEntitlement() would read that
    // as true, but the service turns the client away before the agent is called.
    TestProgram& stranger = phone.client({.identifier = "stranger", .entitlements = {{kSFEntitlementClient, "yes"}}});
    EXPECT_EQ(askAboutAccounts(stranger), Texts(5, "-6768"));
    EXPECT_EQ(agent->calls, 0);

    // The second entry is the error code for myAccount, whose null record becomes
    // kSFStatusNoAccount.
    const Texts answers{Value("account of ada").description(), "201202", Value("person bo").description(),
                        Dictionary{{"op", 2}}.description(), Dictionary{{"state", 1}}.description()};
    EXPECT_EQ(askAboutAccounts(app), answers);
    EXPECT_EQ(askAboutAccounts(daemon), answers);
}

TEST_F(Conveyd, TheFirstDiagnosticWordThatFitsGetsTheRest) {
    const auto word = [&](std::string_view text, DiagnosticWord::Case letterCase) {
        // text is captured by value because the handler runs after word() has returned.
        return DiagnosticWord{text, letterCase, [&, text](std::string_view rest) {
                                  notes.push_back(std::string(text) + "|" + std::string(rest));
                                  return Error();
                              }};
    };
    installConveyd(phone, {[&](CoreRegistry& registry) {
                       registry.diagnosticWords = {word("post", DiagnosticWord::Case::matters),
                                                   word("postdelay", DiagnosticWord::Case::ignored)};
                   }});
    TestProgram& app = entitledClient(phone);
    SFClient& client = clientIn(app);
    std::vector<std::int64_t> codes;
    // "postdelay" meets the row "post" first and leaves "delay". "POSTDELAY 2" fails there on case
    // and fits the second row. "POST" fails on case and is too short for the second, so it is
    // unsupported.
    for (const char* command : {"postdelay", "POSTDELAY 2", "POST"})
        app.run([&] { client.diagnosticControl(command, [&](Error error) { codes.push_back(error.code); }); });
    world.settle();
    EXPECT_EQ(notes, (Texts{"post|delay", "postdelay| 2"}));
    EXPECT_EQ(codes, (std::vector<std::int64_t>{0, 0, kSFStatusUnsupported}));
}

TEST_F(Conveyd, AnAssertionLastsFromItsFirstHolderToItsLast) {
    const std::string identifier(kSFAssertionPreventProxCards);
    TestProgram& daemon = installConveyd(
        phone, {[&](CoreRegistry& registry) {
            registry.assertions.push_back(
                {kSFAssertionPreventProxCards, [&] { notes.push_back("first"); }, [&] { notes.push_back("last"); }});
        }});
    const auto hold = [&](TestProgram& program) -> TestProgram& {
        SFClient& client = clientIn(program);
        // Asking twice must count once per client: two clients make the total 2 further down, not
        // 4.
        for (int i = 0; i < 2; ++i) program.run([&] { client.activateAssertionWithIdentifier(identifier); });
        world.settle();
        return program;
    };

    hold(phone.client({.identifier = "stranger"}));
    EXPECT_FALSE(daemon.run(gSDProxCardsSuppressed));

    TestProgram& one = hold(entitledClient(phone));
    TestProgram& other = hold(phone.client({.identifier = "other", .entitlements = {{kSFEntitlementClient, true}}}));
    EXPECT_TRUE(has(show(one, ""), identifier + ": 2\n"));
    EXPECT_FALSE(daemon.run(gSDVelmarCardActivationSuppressed));
    // One holder is left, so the assertion stays and onLast has not run.
    one.kill();
    EXPECT_TRUE(daemon.run(gSDProxCardsSuppressed));
    EXPECT_EQ(notes, Texts{"first"});

    daemon.restart();
    world.settle();
    EXPECT_TRUE(daemon.run(gSDProxCardsSuppressed)) << "the holder takes it again";
    // Taking the assertion again after the restart noted "first" once more; the list is emptied so
    // that only the end is compared.
    notes.clear();
    other.kill();
    EXPECT_FALSE(daemon.run(gSDProxCardsSuppressed));
    EXPECT_EQ(notes, Texts{"last"});
}

}  // namespace
