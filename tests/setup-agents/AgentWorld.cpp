/*
 * Builds the devices that the setup agents' tests run on and brings simulated things near them.
 * Programs run inside one simulated world, so a helper does its work in the program concerned and
 * then mostly lets the world settle, after which the test can look at the result. Cards are read
 * from the screen's alerts and dismissed through the home process. Requests go through a client in
 * an entitled app, and time advances until they are answered.
 */
#include "tests/setup-agents/AgentWorld.h"

#include "Daemon/setup-agents/accessories/AccessoryRows.h"
#include "Daemon/setup-agents/setup/SetupAgentRows.h"
#include "etherd/Neighbourhood.h"
#include "notewaved/Notewaved.h"
#include "platform/plinthos/HomeFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/testing/TestDisk.h"
#include "tools/air/things/Kinds.h"
#include "tools/cli/ScriptedTerminal.h"
#include "vuvidir/Names.h"
#include "wardend/Wardend.h"

namespace {

// Makes a new program at each call, so that one holding an assertion can be killed without taking
// the device's app with it.
TestProgram& addEntitledApp(TestDevice& device) {
    return device.client({.identifier = "com.example.app",
                          .entitlements = {{kSFEntitlementClient, true},
                                           {kSFEntitlementSession, true},
                                           {kSFEntitlementDiagnostics, true},
                                           {kSFEntitlementBluetoothUserInteraction, true}}});
}

}  // namespace

void SimulatedThing::type(const std::string& line) const {
    program.run([&] { terminal->type(line); });
    program.device.world.settle();
}

std::vector<HeldCard> AgentDevice::cards() {
    std::vector<HeldCard> held;
    for (const Dictionary& alert : screen.alerts())
        held.push_back({alert.get("class", ""), alert.get("userInfo", Dictionary())});
    return held;
}

// Dismisses each alert by its number, so the next call tells only of cards raised since.
std::vector<std::string> AgentDevice::takeCards() {
    std::vector<std::string> controllers;
    for (const Dictionary& alert : screen.alerts()) {
        controllers.push_back(alert.get("class", ""));
        *screen.perform([&](auto& home, auto done) { home.dismissAlert(alert.get("number", std::uint64_t{0}), done); });
    }
    return controllers;
}

// Reads the cards before dismissing them, as their userInfo is gone afterwards. Unless there is
// exactly one, the controller becomes a text such as "0 cards" or "2 cards" with no userInfo,
// which tests also use to expect none.
HeldCard AgentDevice::takeCard() {
    const std::vector<HeldCard> held = cards();
    takeCards();
    return held.size() == 1 ? held.front() : HeldCard{std::to_string(held.size()) + " cards"};
}

std::vector<SFPowerSource> AgentDevice::accessoryPowerSources() const {
    std::vector<SFPowerSource> sources = allPowerSources(device.device);
    // The first source is not an accessory's and is left out. The list must have at least that
    // one.
    sources.erase(sources.begin());
    return sources;
}

void AgentDevice::turnScreenOffAndOn() {
    device.setFact(facts::screenOn, false);
    device.setFact(facts::screenOn, true);
}

Error AgentDevice::ask(TestProgram& from, const Request& request) {
    constexpr Duration answerTimeMax = 1min;  // of a device that has no threads for a while
    // Shared with the reply, which may still come after this function has given up and returned.
    // The reply also holds the client, which would otherwise go at the end of the block below,
    // before its answer.
    const auto answer = std::make_shared<std::optional<Error>>();
    from.run([&] {
        const auto client = std::make_shared<SFClient>();
        request(*client, [answer, client](const Error& error) { *answer = error; });
    });
    from.device.world.advanceUntil([&] { return answer->has_value(); }, answerTimeMax);
    // Without an answer in time the result is inProgress, which callers can tell from an answer of
    // the agents.
    return answer->value_or(posixError(posix::inProgress));
}

Error AgentDevice::diagnose(const std::string& command) {
    return ask([&](SFClient& client, auto done) { client.diagnosticControl(command, done); });
}

TestProgram& AgentDevice::holdAssertion(std::string_view identifier) {
    TestProgram& holder = addEntitledApp(device);
    // The client lives in the holder, so the assertion ends when that program is killed.
    holder.run(
        [&] { holder.keep(std::make_unique<SFClient>())->activateAssertionWithIdentifier(std::string(identifier)); });
    device.world.settle();
    return holder;
}

AgentDevice& AgentWorld::addAgents(const std::string& name, const Profile& profile, std::vector<AddRows> more) {
    more.insert(more.end(), {addSetupAgentRows, addAccessoryRows, addPairedDeviceRows});
    TestDevice& device = addDevice(name, profile);
    device.setFact(facts::holdCards, true);
    device.install(builtManifest("com.velmar.notewaved"), notewavedMain);
    device.install(builtManifest("com.velmar.wardend"), startWardend);
    AgentDevice& added = agentDevices_.emplace_back(AgentDevice{
        .device = device, .conveyd = installNearby(device, std::move(more)), .app = addEntitledApp(device)});
    world.settle();
    // Drops what starting up has logged, so that tests can count lines from zero.
    device.log->clear();
    return added;
}

SimulatedThing AgentWorld::simulate(const AgentDevice& near, Arguments arguments) {
    // One device hosts all things and is made when the first is simulated. Each thing is a program
    // of its own there, so killing one leaves the others.
    if (!thingsHost_) {
        thingsHost_ = &world.addDevice("things");
        thingsHost_->publishInEachProgram<Ether>(ether.entrance());
    }
    const things::Kind& kind = **things::kindNamed(arguments.front());
    // Takes the name out of the arguments, so that the rest can go to the thing. The identifier
    // follows from the name: the same name gives the same thing again, and two of a kind side by
    // side need different names.
    const std::string name = takeOption(arguments, "--name").value_or(std::string(kind.usualName));
    // Handed to the simulation, which may call it later; it therefore refers to the device itself.
    const auto enterAsPaired = [&device = near.device](const std::vector<bluetooth::PairedThing>& things) {
        device.run([&] {
            const testDisk::Spared spared;
            for (const bluetooth::PairedThing& thing : things) *bluetooth::PairedThings().add(thing);
        });
        return Result<void>();
    };
    const SimulatedThing thing{thingsHost_->client(), things::identifierOf(name), std::make_shared<ScriptedTerminal>()};
    thing.program.run([&] {
        Program::current().publish<Terminal>(thing.terminal);
        const auto simulation = std::make_shared<things::Simulation>(
            things::Body::Setting{name, idOf(near.device), enterAsPaired, signThingIn});
        Program::current().publish<things::Simulation>(simulation);
        *simulation->start(kind, {arguments.begin() + 1, arguments.end()});
    });
    world.settle();
    return thing;
}

void AgentWorld::moveThing(const SimulatedThing& thing, const AgentDevice& from, double metres) {
    ether.inside([&](etherd::Neighbourhood& all) {
        *all.directory.setDistance({thing.identifier.text(), idOf(from.device), metres});
    });
    world.settle();
}

TestThing AgentWorld::addThingBeside(const AgentDevice& near, bluetooth::Kind type, const Dictionary& fields) {
    TestThing thing = addThing("Thing " + std::to_string(++bareThings_), type);
    // The thing is first seen saying nothing, then moved close and sighted there. Its fields are
    // thus said from close by, but no time passes after them: the caller must let sightings come
    // before looking for a card.
    thing.say({});
    setDistance(near.device, thing.device, 0.3);
    letSightingsCome();
    thing.say(fields);
    return thing;
}
