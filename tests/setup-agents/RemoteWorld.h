#pragma once

#include "Daemon/setup-agents/remote/RemoteRows.h"
#include "platform/textinput/TextField.h"
#include "tests/setup-agents/AgentWorld.h"
#include "vuvidir/SFRemoteAutoFillSessionHelper.h"
#include "vuvidir/SFRemoteInteractionSession.h"
#include "vuvidir/SFRemoteTextInputClient.h"

// A thing whose words are kept.
struct TalkingThing : SimulatedThing {
    const std::string& said();
    std::string pin();  // the one that it has shown last
    void kill() const { program.kill(); }

    std::string words;
};

// A program with one object of a client class, and a list of what that has heard. Used from the test's body.
template <class Object>
struct TestApp {
    void run(const std::function<void(Object&)>& action) {
        if (!running()) return;  // and the object has gone with it
        program->run([&] { action(*object); });
        program->device.world.settle();
    }
    void kill() { program->kill(); }
    bool running() const { return program->running(); }
    std::vector<std::string> takeEvents() { return std::exchange(*events, {}); }

    TestProgram* program;
    Object* object = nullptr;  // until the program ends
    std::shared_ptr<std::vector<std::string>> events = std::make_shared<std::vector<std::string>>();
};

// A local field on a session, as in the extension of the keyboard prompt.
struct TestKeyboard {
    void type(std::string_view more) { client.sourceSession()->textDidChange(shown += more); }

    SFRemoteInteractionSession session;
    SFRemoteTextInputClient client;
    std::string shown;
};

// A phone with the real agents and home process, whose cards are held, and what it may meet.
class RemoteWorld : public AgentWorld {
public:
    using Helper = TestApp<SFRemoteAutoFillSessionHelper>;  // hears "prompt 0x10000", "paired", "dismiss"
    using Keyboard = TestApp<TestKeyboard>;                 // hears "began PROMPT", "ended", "error -6753"
    using Field = TestApp<textinput::TextField>;            // hears each text, and "return"

    explicit RemoteWorld(std::uint64_t seed = 0);

    TestDevice& addWithAgents(const std::string& name, const Profile& profile);  // only those of keyboard and auto-fill
    TestDevice& addOwnBox(const std::string& name = "Box");                      // takes text
    TalkingThing pairingBox() { return {simulate(agents, {"tv-box", "--name", "Box", "--pair"})}; }
    TalkingThing askingBox(const std::string& name, const std::string& url = "https://films.example") {
        return {simulate(agents, {"tv-box", "--name", name, "--ask-password", url})};
    }

    template <class Object>
    static TestApp<Object> appWith(TestDevice& device, auto... arguments) {
        TestApp<Object> app{&entitledApp(device)};
        app.program->run([&] { app.object = app.program->keep(std::make_unique<Object>(arguments...)).get(); });
        return app;
    }
    Helper addHelper(std::optional<Uuid> opens = {});
    static Keyboard addKeyboard(TestDevice& device, const TestDevice& peer);
    static Field addField(TestDevice& device, TextFieldTraits traits = {});

    std::vector<Uuid> prompts();  // the devices that have one
    void dismissPrompt();

    AgentDevice& agents;
    TestDevice& phone = agents.device;
    TestScreen& screen = agents.screen;

private:
    static TestProgram& entitledApp(TestDevice& device);
};
