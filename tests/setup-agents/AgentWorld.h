#pragma once

#include <list>

#include "platform/power/SFPowerSource.h"
#include "tests/nearby/NearbyWorld.h"
#include "tests/screen/TestScreen.h"
#include "tools/air/things/Body.h"
#include "vuvidir/SFClient.h"
#include "vuvidir/SetupRequests.h"

class ScriptedTerminal;

// A thing of `air simulate`. Used from the test's body.
struct SimulatedThing {
    TestProgram& program;  // kill() takes it away
    Uuid identifier;
    std::shared_ptr<ScriptedTerminal> terminal;

    void type(const std::string& line) const;  // and settles
};

struct HeldCard {
    std::string mainController;
    Dictionary userInfo;
};

// A device whose conveyd runs the setup agents, with its home process, notewaved and wardend. Its cards are held.
struct AgentDevice {
    TestDevice& device;
    TestScreen screen{device};
    TestProgram& conveyd;
    TestProgram& app;  // entitled to all requests

    std::vector<HeldCard> cards();         // the waiting ones too
    std::vector<std::string> takeCards();  // their main controllers; they are dismissed
    HeldCard takeCard();                   // there must be just one
    std::vector<SFPowerSource> accessoryPowerSources() const;
    void turnScreenOffAndOn();

    // `ask([](SFClient& client, auto done) { client.setup().retriggerProximitySetup(done); })`
    using Request = std::function<void(SFClient&, kondu::Reply<Error>)>;
    Error ask(const Request& request) { return ask(app, request); }
    static Error ask(TestProgram& from, const Request& request);
    Error diagnose(const std::string& command);
    TestProgram& holdAssertion(std::string_view identifier);  // until that program is killed
};

// Link `agents_testing`.
class AgentWorld : public NearbyWorld {
public:
    using NearbyWorld::NearbyWorld;

    AgentDevice& addAgents(const std::string& name, const Profile& profile = {}, std::vector<AddRows> more = {});

    // `simulate(phone, {"speaker", "--name", "Kitchen"})`. No time passes.
    SimulatedThing simulate(const AgentDevice& near, Arguments arguments);
    void moveThing(const SimulatedThing& thing, const AgentDevice& from, double metres);
    // One that is 0.3 m away, and says just these fields.
    TestThing addThingBeside(const AgentDevice& near, bluetooth::Kind type, const Dictionary& fields);

    void letSightingsCome() { world.advance(3s); }

    decltype(things::Body::Setting::signIn) signThingIn;  // in place of the account server

private:
    std::list<AgentDevice> agentDevices_;
    TestDevice* thingsHost_ = nullptr;
    int bareThings_ = 0;
};
