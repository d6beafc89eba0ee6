/*
 * Drives setup sessions in simulated programs and records what they report, so that a test can
 * compare a whole dialogue as one string. prepare() makes the session for a kind and installs its
 * handlers; setUp() then sets the held prompts and activates it. From there progress events and
 * prompt words land in SetupApp::heard, and prompts that are not held get their answer, which
 * takes the session on as time advances. The other functions look from outside, at a thing's save
 * file, its code, its advertising or its raw replies.
 */
#include "tests/setup-sessions/SessionWorld.h"

#include "platform/sensors/SystemFacts.h"
#include "platform/values/Json.h"
#include "platform/values/Text.h"
#include "platform/wifi/KnownNetworks.h"
#include "tools/air/things/Body.h"
#include "vuvidir/SFDeviceDiscovery.h"
#include "vuvidir/SFSession.h"

namespace {

// A prompt's handler that notes the word and, unless that is held, gives the answer.
Task prompt(SetupApp& app, const char* word, Task answer) {
    // held is looked up when the prompt comes, not here, so setUp() can fill it after prepare()
    // has installed the handlers. The word is kept as a pointer and has to outlive the handler, as
    // a literal does.
    return [&app, word, answer] {
        app.heard.push_back(word);
        if (!app.held.contains(word)) answer();
    };
}

void listenForPlace(SetupApp& app, SFDeviceSetupHomeSession& session) {
    session.promptForHomeHandler = [&](const std::vector<SFHome>& homes, std::int64_t index) {
        app.offered.clear();
        for (const SFHome& home : homes) app.offered.push_back(home.name);
        app.offeredIndex = index;
        // Called on the spot, because the answer refers to homes, which belongs to the caller of
        // this handler. An empty list makes at(0) throw unless the word is held.
        prompt(app, "home", [&] { session.dwelloraSelectHome(homes.at(0)); })();
    };
    session.promptForRoomHandler = [&](const std::vector<std::string>& rooms, std::int64_t index) {
        app.offered = rooms;
        app.offeredIndex = index;
        prompt(app, "room", [&] { session.dwelloraSelectRoom(rooms.at(0)); })();
    };
}

void listenAsSpeakerCard(SetupApp& app, SFDeviceSetupR417Session& session) {
    session.preAuthHandler = prompt(app, "paused", [] {});
    session.promptForTrovelSignInHandler = prompt(app, "store", [&] { session.skipTrovelSignIn(); });
    session.promptForHomeNimbrelHandler = prompt(app, "cloud", [&] { session.homeNimbrelEnable(); });
    session.promptForLocationEnableHandler = prompt(app, "location", [&] { session.locationEnable(true); });
    session.promptForVexaEnableHandler = prompt(app, "assistant", [&] { session.vexaEnable(); });
    session.promptToInstallHomeAppHandler = prompt(app, "app", [&] { session.homeAppInstallChoice(true); });
    session.promptForStereoMultipleHandler = [&](const std::vector<SFHomeAccessory>& speakers) {
        prompt(app, "multiple", [&] { session.stereoMultiplePicked(speakers.at(0)); })();
    };
    session.promptForStereoRoleHandler = prompt(app, "stereo", [&] { session.stereoRolePicked(SFStereoRoleLeft); });
    session.promptForVexaLanguageHandler = [&](const std::vector<std::string>& names, const std::string& preferred) {
        app.offered = names;
        // The preferred one goes last: names A and B with B preferred give A, B, B. The answer is
        // index 0, whatever is preferred.
        app.offered.push_back(preferred);
        prompt(app, "language", [&] { session.vexaLanguagePicked(0); })();
    };
    session.promptForPersonalRequestsHandler = prompt(app, "personal", [&] { session.personalRequestsEnabled(true); });
    session.promptForTermsHandler = prompt(app, "terms", [&] { session.termsAgreed(); });
    session.promptToShareSettingsHandler = [&](const auto&, const auto&) {
        prompt(app, "share", [&] { session.shareSettingsAgreed(); })();
    };
    session.promptForMelodryHandler = [&](const auto&, const auto&) {
        prompt(app, "music", [&] { session.melodryNext(); })();
    };
}

std::unique_ptr<SFDeviceSetupSession> makeSession(setup::Kind kind) {
    switch (kind) {
        case setup::Kind::tvBox: return std::make_unique<SFDeviceSetupTelvaneSession>();
        case setup::Kind::homeAudio: return std::make_unique<SFDeviceSetupQRASession>();
        case setup::Kind::speaker: return std::make_unique<SFDeviceSetupR417Session>();
        default: return std::make_unique<SFDeviceSetupSessionQuolm>();
    }
}

}  // namespace

// Emptying the list makes the next call start afresh: 35, 60 and code give "35 60 code" once, then
// "".
std::string SetupApp::takeHeard() { return join(std::exchange(heard, {}), " "); }

// Also runs as the initialiser of the member phone, before things_ and apps_ exist, so it must not
// touch them.
AgentDevice& SessionWorld::addPhone(const std::string& name, const std::string& account) {
    AgentDevice& added = addAgents(name, {.account = account});
    added.app.run([] { *WiFiAddKnownNetwork("Cabin", cabinKey); });
    added.device.setFact(facts::wifiNetwork, "Cabin");
    return added;
}

// The name is taken out and put back so that the default is passed on too. The save file is called
// after the identifier made from the name, which is where savedBy() looks, so things in one test
// need different names.
TalkingThing& SessionWorld::bring(Arguments arguments) {
    const std::string name = takeOption(arguments, "--name").value_or("Thing");
    const Path file = folder.path() / things::identifierOf(name).text();
    arguments.insert(arguments.end(), {"--name", name, "--save", file.native()});
    return things_.emplace_back(TalkingThing{simulate(phone, std::move(arguments))});
}

Dictionary SessionWorld::savedBy(const TalkingThing& thing) const {
    const Result<Bytes> text = readFile(folder.path() / thing.identifier.text());
    return text ? *json::readDictionary(asText(*text)) : Dictionary();
}

std::string SessionWorld::codeOf(TalkingThing& thing) {
    constexpr std::string_view lead = "s the code ";
    const std::string& said = thing.said();
    // If the lead is missing, rfind gives npos, and adding 11 wraps round to 10, less than any
    // real start. In "It shows the code 1234." the lead is at 7, start is 18 and the dot is at 22,
    // which gives "1234".
    const std::size_t start = said.rfind(lead) + lead.size();
    return start < lead.size() ? "" : said.substr(start, said.find('.', start) - start);
}

SetupApp& SessionWorld::prepare(TalkingThing& thing, setup::Kind kind, AgentDevice& from) {
    SetupApp& app = apps_.emplace_back(SetupApp{appOn(from.device), thing});
    app.program.run([&] {
        app.session = &keepInProgram(makeSession(kind));
        SFDeviceSetupSession& session = **app.session;
        auto* speaker = dynamic_cast<SFDeviceSetupR417Session*>(&session);
        session.peerDevice.identifier = thing.identifier;
        session.progressHandler = [&](std::uint32_t event, const Dictionary& info) {
            app.heard.push_back(std::to_string(event));
            if (!info.empty()) app.infos.push_back(info);
            // An event without an error keeps the last one, so that waitUntilHeard() can still
            // describe it.
            app.error = unarchive<Error>(info.at(kSFSetupErrorKey)).value_or(app.error);
        };
        session.promptForPINHandler = [&, speaker](std::uint32_t flags, std::int32_t seconds) {
            app.codeFlags = flags;
            app.throttleSeconds = seconds;
            // The code is read when this runs, not when the prompt comes. A speaker's session gets
            // it along with the passcode to speak; for the others it is queued 1 ms ahead, so the
            // attempt is not made inside the handler.
            const Task type = [&] { session.pairSetupTryPIN(codeOf(thing)); };
            const Task listen = [=] { speaker->speakPasscodeWithLanguageCode("en", type); };
            prompt(app, "code", [&] { speaker ? listen() : void(session.dispatchQueue->after(1ms, type)); })();
        };
        if (auto* placing = dynamic_cast<SFDeviceSetupHomeSession*>(&session)) listenForPlace(app, *placing);
        if (speaker) listenAsSpeakerCard(app, *speaker);
    });
    return app;
}

SetupApp& SessionWorld::setUp(TalkingThing& thing, setup::Kind kind, std::set<std::string> held, AgentDevice* from) {
    SetupApp& app = prepare(thing, kind, from ? *from : phone);
    app.held = std::move(held);
    app.program.run([&] {
        (*app.session)->activate();
        EXPECT_EQ(app.takeHeard(), "") << "inside the call";
    });
    return app;
}

// A word heard before the call counts too; to wait for it a second time, remove the earlier one
// with takeHeard() first.
testing::AssertionResult SessionWorld::waitUntilHeard(const SetupApp& app, std::string_view word) {
    if (world.advanceUntil([&] { return app.hasHeard(word); }, 2min)) return testing::AssertionSuccess();
    return testing::AssertionFailure() << "no " << word << " after " << join(app.heard, " ") << ": "
                                       << app.error.description();
}

bool SessionWorld::advertisesNeed(const TalkingThing& thing) {
    // Unset means not seen at all, which fails the test, unlike a device seen with needsSetup
    // false.
    std::optional<bool> needs;
    TestProgram& looker = appOn(phone.device);
    looker.run([&] {
        SFDeviceDiscovery& discovery = *looker.keep(std::make_unique<SFDeviceDiscovery>());
        discovery.discoveryFlags = SFDiscoveryActions;
        discovery.changeFlags = SFDeviceChangeData;
        discovery.deviceFoundHandler = [&](const SFDevice& device) {
            if (device.identifier == thing.identifier) needs = device.needsSetup;
        };
        // Changes take the same way as the first sighting, so the last one within the second
        // decides.
        discovery.deviceChangedHandler = [&](const SFDevice& device, auto) { discovery.deviceFoundHandler(device); };
        discovery.activateWithCompletion({});
    });
    world.advance(1s);
    looker.kill();
    EXPECT_TRUE(needs.has_value()) << "it has fallen silent";
    return needs.value_or(false);
}

std::vector<std::int64_t> SessionWorld::sendRaw(TestDevice& from, const Uuid& to, std::string_view service,
                                                const std::vector<Dictionary>& requests) {
    std::vector<std::int64_t> statuses;
    TestProgram& app = appOn(from);
    app.run([&] {
        SFSession& session = *app.keep(std::make_unique<SFSession>());
        session.peerDevice.identifier = to;
        session.serviceIdentifier = service;
        session.activateWithCompletion({});
        // A request whose handler has not run within the 5 s adds no status, so the list comes out
        // shorter than the requests.
        for (const Dictionary& request : requests)
            session.sendRequest({}, request, [&](const Error& error, auto, auto) { statuses.push_back(error.code); });
    });
    world.advance(5s);
    app.kill();
    return statuses;
}
