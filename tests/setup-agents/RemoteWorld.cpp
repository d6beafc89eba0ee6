/*
 * Builds the devices and client programs with which a test plays both ends of remote password
 * filling and remote typing. Each client object is kept by its simulated program and reached
 * through a TestApp, while its handlers write short words into an event list shared with the test.
 * The handlers are set before an object is activated or focused, so that nothing it reports at
 * once is missed.
 */
#include "tests/setup-agents/RemoteWorld.h"

#include "tools/cli/ScriptedTerminal.h"
#include "vuvidir/Names.h"

const std::string& TalkingThing::said() { return words += terminal->takeOutput(); }

// Calls said() first, which moves new terminal output into words, then searches from the end, so a
// later PIN wins over an earlier one. The four characters after the lead are the PIN; the result
// is empty if none has been shown.
std::string TalkingThing::pin() {
    constexpr std::string_view lead = "shows the PIN ";
    const std::size_t at = said().rfind(lead);
    return at == std::string::npos ? "" : words.substr(at + lead.size(), 4);
}

RemoteWorld::RemoteWorld(std::uint64_t seed)
    : AgentWorld(seed), agents(addAgents("Phone", {.account = kim}, {addRemoteAgentRows})) {}

TestDevice& RemoteWorld::addWithAgents(const std::string& name, const Profile& profile) {
    return addConveyd(name, profile, {addRemoteAgentRows});
}

TestDevice& RemoteWorld::addOwnBox(const std::string& name) { return addWithAgents(name, {"tv-box", kim}); }

TestProgram& RemoteWorld::entitledApp(TestDevice& device) {
    return device.client({.identifier = "com.example.remote",
                          .entitlements = {{kSFEntitlementClient, true},
                                           {kSFEntitlementDiagnostics, true},
                                           {kSFEntitlementRemoteInteraction, true},
                                           {kSFEntitlementSession, true}}});
}

RemoteWorld::Helper RemoteWorld::addHelper(std::optional<Uuid> opens) {
    Helper app = appWith<SFRemoteAutoFillSessionHelper>(phone);
    // The handlers copy the shared pointer to the event list, not a reference to the local app,
    // because they stay in use after this function has returned.
    app.run([&, events = app.events](SFRemoteAutoFillSessionHelper& helper) {
        helper.promptForPINHandler = [=](std::uint32_t flags, int) {
            events->push_back(formatText("prompt 0x%x", flags));
        };
        helper.dismissUserNotificationHandler = [=] { events->push_back("dismiss"); };
        helper.pairingResponseHandler = [=](bool, const kondu::Reply<Error>& completion) {
            events->push_back("paired");
            completion({});
        };
        helper.activateWithCompletion();
        if (opens) helper.serverUserNotificationDidActivate(opens);
    });
    return app;
}

RemoteWorld::Keyboard RemoteWorld::addKeyboard(TestDevice& device, const TestDevice& peer) {
    Keyboard app = appWith<TestKeyboard>(device);
    app.run([&, events = app.events](TestKeyboard& keyboard) {
        SFRemoteInteractionSession& session = keyboard.session;
        // Text travels in two directions here: what the local client produces goes out as a
        // payload of the session, and what the session receives is fed back into the client below.
        keyboard.client.eventHandler = [&](const Dictionary& data) { session.sendPayload(data); };
        keyboard.client.activate();
        session.peerDevice = SFDevice{.identifier = bluetoothIDOf(peer)};
        session.remoteTextEventHandler = [&](const Dictionary& data) { keyboard.client.handleTextInputData(data); };
        // An update without text leaves shown as it was, so type() goes on appending to the last
        // known text.
        session.textSessionDidChange = [&](const auto& info) { keyboard.shown = info.text.value_or(keyboard.shown); };
        session.textSessionDidBegin = [&, events](const SFRemoteTextSessionInfo& info) {
            events->push_back("began " + info.prompt.value_or(""));
            keyboard.shown = info.text.value_or(keyboard.shown);
        };
        session.textSessionDidEnd = [=](const auto&) { events->push_back("ended"); };
        session.errorHandler = [=](const Error& error) { events->push_back(formatText("error %d", error.code)); };
        // Copies errorHandler, so it must come after that has been set. A failed activation is
        // then noted in the same form as a later error, and a successful one leaves no event.
        session.activateWithCompletion([lost = session.errorHandler](const Error& error) {
            if (error) lost(error);
        });
    });
    return app;
}

RemoteWorld::Field RemoteWorld::addField(TestDevice& device, TextFieldTraits traits) {
    Field app{&entitledApp(device)};
    app.object =
        app.program->keep(std::make_unique<textinput::TextField>(app.program->program().mainQueue, traits)).get();
    app.run([events = app.events](textinput::TextField& field) {
        field.changed = [=](const std::string& text) { events->push_back(text); };
        field.returnPressed = [=] { events->push_back("return"); };
        field.focus();
    });
    return app;
}

std::vector<Uuid> RemoteWorld::prompts() {
    std::vector<Uuid> devices;
    // Each notification must carry a readable identifier, since the parsed result is dereferenced
    // unchecked.
    for (const Dictionary& prompt : screen.notifications())
        devices.push_back(*Uuid::parse(prompt.get("identifier", "")));
    return devices;
}

void RemoteWorld::dismissPrompt() {
    // Takes the first notification on the screen; at() throws if there is none, so a prompt must
    // be up.
    const auto number = screen.notifications().at(0).get("number", std::uint64_t{0});
    *screen.perform([&](auto& home, auto done) { home.dismissNotification(number, done); });
}
