#include "tests/probe/RemoteProbe.h"

#include "platform/queues/Program.h"
#include "platform/textinput/TextField.h"
#include "platform/values/Text.h"
#include "tests/probe/ProbeTalk.h"
#include "vuvidir/Errors.h"
#include "vuvidir/SFClient.h"
#include "vuvidir/SFPINPairSession.h"
#include "vuvidir/SFRemoteAutoFillSessionHelper.h"
#include "vuvidir/SFRemoteInteractionSession.h"
#include "vuvidir/SFRemoteTextInputClient.h"

namespace {

// The clock is the same in all programs of a machine.
struct Stamps {
    void add() { times.push_back(Program::current().engine.now()); }
    void printAndLeave() const {
        for (const Instant time : times) report("at %.1f us", toSeconds(time.time_since_epoch()) * 1e6);
        leaveWith({});
    }

    std::vector<Instant> times;
};

// Wires the two client classes as the extension of the keyboard prompt does.
class Keyboard {
public:
    void start(const Uuid& peer, std::size_t timedLetters) {
        session_.peerDevice = SFDevice{.identifier = peer};
        session_.remoteTextEventHandler = [this](const Dictionary& data) { client_.handleTextInputData(data); };
        session_.errorHandler = leaveWith;
        client_.eventHandler = [this](const Dictionary& data) { session_.sendPayload(data); };
        client_.activate();
        timedLetters > 0 ? timeLetters(timedLetters) : converse();
        session_.activateWithCompletion([](const Error& error) { error ? leaveWith(error) : report("activated"); });
    }

private:
    void converse() {
        session_.textSessionDidBegin = [](const SFRemoteTextSessionInfo& info) {
            report("began: prompt \"%s\", title \"%s\", keyboard %d%s, text \"%s\"", info.prompt.value_or(""),
                   info.title.value_or(""), info.keyboardType, info.secureTextEntry ? ", secure" : "", info.text);
        };
        session_.textSessionDidChange = [](const SFRemoteTextSessionInfo& info) {
            if (info.text) report("text \"%s\"", *info.text);
        };
        session_.textSessionDidEnd = [](const SFRemoteTextSessionInfo&) { report("ended"); };
        readLines();
    }

    void readLines() {
        withNextLine([this](const std::string& line) {
            const std::size_t blank = std::min(line.find(' '), line.size());
            const std::string word = line.substr(0, blank), text(trimmed(std::string_view(line).substr(blank)));
            if (word == "type") client_.sourceSession()->textDidChange(text);
            if (word == "return") client_.sourceSession()->returnPressed();
            if (word == "insert") session_.insertText(text);
            if (word == "set") session_.setText(text);
            if (word == "backspace") session_.deleteTextBackward();
            if (word == "clear") session_.clearText();
            if (word == "commit") session_.commitText();
            readLines();
        });
    }

    // A pause lets the echo's own acknowledgement pass, as between two fingers.
    void timeLetters(std::size_t count) {
        const Task typeNext = [this, count] {
            if (stamps_.times.size() == count) return client_.sourceSession()->returnPressed();
            stamps_.add();
            client_.sourceSession()->textDidChange(std::string(stamps_.times.size(), 'x'));
        };
        session_.textSessionDidBegin =
            session_.textSessionDidChange = [typeNext](auto&) { SFMainQueue()->after(1ms, typeNext); };
        session_.textSessionDidEnd = [this](auto&) { stamps_.printAndLeave(); };
    }

    SFRemoteInteractionSession session_;
    SFRemoteTextInputClient client_;
    Stamps stamps_;
};

struct TimedField {
    void published() {
        field.changed = [this](const std::string&) { stamps.add(); };
        field.returnPressed = [this] { stamps.printAndLeave(); };
        field.focus();
        report("focused");
    }

    textinput::TextField field{SFMainQueue(), {}};
    Stamps stamps;
};

auto promptingFor(std::function<void(const std::string& pin)> tryPIN) {
    return [tryPIN](std::uint32_t flags, int seconds) {
        report("prompt 0x%x, %d s", flags, seconds);
        withNextLine(tryPIN);
    };
}

void openPrompt(const Uuid& peer) {
    auto& helper = *Program::current().shared<SFRemoteAutoFillSessionHelper>();
    helper.promptForPINHandler = promptingFor([&helper](const std::string& pin) { helper.serverTryPIN(pin); });
    helper.dismissUserNotificationHandler = [] { leaveWith(SFStatusError(kSFStatusCancelled)); };
    helper.pairingResponseHandler = [](bool, const kondu::Reply<Error>& completion) {
        report("paired");
        completion({});
        leaveWith({});
    };
    helper.activateWithCompletion([&helper, peer](const Error& error) {
        error ? leaveWith(error) : helper.serverUserNotificationDidActivate(peer);
    });
}

// The second activation changes nothing, and is answered after the pick.
void pick(const std::string& username, const std::string& password, const Error& refusal) {
    auto& helper = *Program::current().shared<SFRemoteAutoFillSessionHelper>();
    helper.activateWithCompletion();
    helper.serverDidPickUsername(username, password, refusal);
    helper.activateWithCompletion(leaveWith);
}

void pairByPIN(const Uuid& peer) {
    auto& session = *Program::current().shared<SFPINPairSession>();
    session.peerDevice.identifier = peer;
    session.promptForPINHandler = promptingFor([&session](const std::string& pin) { session.clientTryPIN(pin); });
    session.completionHandler = [](const Error& error) {
        if (!error) report("paired");
        leaveWith(error);
    };
    session.activate();
}

struct RemoteRequester : SFKonduInterface {
    SFClient client;
    SFClientLine line{SFMainQueue(), [] {}};
};

}  // namespace

bool runRemoteProbe(const std::string& command, Arguments arguments) {
    if (command == "timed-field") return Program::current().shared<TimedField>() != nullptr;
    const auto letters = parseNumber<std::size_t>(takeOption(arguments, "--time").value_or("0"));
    if (arguments.size() != 1 || !letters) return false;
    const std::optional<Uuid> peer = Uuid::parse(arguments[0]);
    if (command == "keyboard" && peer)
        Program::current().shared<Keyboard>()->start(*peer, *letters);
    else if (command == "open-prompt" && peer)
        openPrompt(*peer);
    else if (command == "pin-pair" && peer)
        pairByPIN(*peer);
    else if (command == "pick" && arguments[0] == "--cancel")
        pick("", "", SFStatusError(kSFStatusCancelled));
    else if (command == "pick")
        withNextLine([user = arguments[0]](const std::string& password) { pick(user, password, {}); });
    else
        return false;
    return true;
}

std::vector<std::string> remoteRequestNames() {
    std::vector<std::string> names;
    for (const auto* interface :
         {&kondu::interfaceOf<SFRemoteInteractionRequests>(), &kondu::interfaceOf<SFAutoFillHelperRequests>(),
          &kondu::interfaceOf<SFRemoteTriggerRequests>()})
        for (const kondu::Method& method : interface->methods) names.push_back(method.name);
    return names;
}

bool remoteRequest(const std::string& name, const std::function<void(const Error&)>& done) {
    RemoteRequester& requester = *Program::current().shared<RemoteRequester>();
    const auto listener = requester.line.exported<SFKonduInterface>(requester);
    const auto text = requester.line.remote<SFRemoteInteractionRequests>();
    const auto helper = requester.line.remote<SFAutoFillHelperRequests>();
    SFRemoteTriggerRequests& triggers = requester.client.remoteTriggers();
    const std::map<std::string, Task> requests = {
        {"remoteInteractionSessionActivate", [&] { text->remoteInteractionSessionActivate({}, listener, done); }},
        {"remoteInteractionSessionClearText", [&] { text->remoteInteractionSessionClearText(done); }},
        {"remoteInteractionSessionCommitText", [&] { text->remoteInteractionSessionCommitText(done); }},
        {"remoteInteractionSessionDeleteTextBackward", [&] { text->remoteInteractionSessionDeleteTextBackward(done); }},
        {"remoteInteractionSessionInsertText", [&] { text->remoteInteractionSessionInsertText("x", done); }},
        {"remoteInteractionSessionSetText", [&] { text->remoteInteractionSessionSetText("x", done); }},
        {"remoteInteractionSessionSendPayload", [&] { text->remoteInteractionSessionSendPayload({}, done); }},
        {"autoFillHelperActivate", [&] { helper->autoFillHelperActivate(listener, done); }},
        {"autoFillHelperDidPickUsername", [&] { helper->autoFillHelperDidPickUsername("", "", {}, done); }},
        {"autoFillHelperTryPIN", [&] { helper->autoFillHelperTryPIN("", done); }},
        {"autoFillHelperUserNotificationDidActivate",
         [&] { helper->autoFillHelperUserNotificationDidActivate({}, done); }},
        {"autoFillHelperUserNotificationDidDismiss",
         [&] { helper->autoFillHelperUserNotificationDidDismiss({}, done); }},
        {"triggerProximityAutoFillDetectedWithURL",
         [&] { triggers.triggerProximityAutoFillDetectedWithURL("", done); }},
        {"testKinvaleKeyboardBegin", [&] { triggers.testKinvaleKeyboardBegin(true, done); }},
    };
    if (requests.contains(name)) requests.at(name)();
    return requests.contains(name);
}
