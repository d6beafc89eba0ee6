#include "Daemon/setup-agents/remote/RemoteRows.h"

#include "Daemon/setup-agents/AgentOrder.h"
#include "Daemon/setup-agents/remote/RemoteClientRequests.h"
#include "Daemon/setup-agents/remote/SDAutoFillAgent.h"
#include "Daemon/setup-agents/remote/SDRemoteInteractionAgent.h"
#include "platform/values/Text.h"
#include "vuvidir/Errors.h"
#include "vuvidir/Names.h"

namespace {

template <class Agent>
DiagnosticWord wordWithArgument(std::string_view word, void (Agent::*hook)(std::string_view)) {
    return {word, DiagnosticWord::Case::matters, [hook](std::string_view rest) {
                (*Agent::sharedAgent().*hook)(trimmed(rest));
                return Error();
            }};
}

DiagnosticWord wholeKeyboardCommand(std::string_view word, Task hook) {
    return {word, DiagnosticWord::Case::ignored, [hook](std::string_view rest) {
                if (!rest.empty()) return SFStatusError(kSFStatusUnsupported);
                hook();
                return Error();
            }};
}

// A word stands before those that begin it, but for "kbpost".
std::vector<DiagnosticWord> remoteDiagnosticWords() {
    const auto agent = SDRemoteInteractionAgent::sharedAgent;
    const auto delayed = [=](Task test) { return [=] { agent()->testWithDelay(test); }; };
    const Task remove = [=] { agent()->testKeyboardRemove(); }, update = [=] { agent()->testKeyboardUpdate(); };
    return {
        wordWithArgument("afui", &SDAutoFillAgent::testUI),
        wordWithArgument("afremote", &SDAutoFillAgent::testRemote),
        wordWithArgument("afservice", &SDAutoFillAgent::testService),
        wordWithArgument("afkc", &SDAutoFillAgent::testKeychain),
        wordWithArgument("kbpost", &SDRemoteInteractionAgent::testKeyboardPost),
        wholeKeyboardCommand("kbpostdelay", delayed([=] { agent()->testKeyboardPost(""); })),
        wholeKeyboardCommand("kbpostupdate", [=] { agent()->testKeyboardPostThenUpdate(); }),
        wholeKeyboardCommand("kbremovedelay", delayed(remove)),
        wholeKeyboardCommand("kbremove", remove),
        wholeKeyboardCommand("kbupdatedelay", delayed(update)),
        wholeKeyboardCommand("kbupdate", update),
    };
}

// The last holder may let go at the program's end, when no agent can be asked for any more.
AssertionRow preventKeyboardRow() {
    const auto prevent = [autoFill = SDAutoFillAgent::sharedAgent(),
                          keyboard = SDRemoteInteractionAgent::sharedAgent()](bool prevents) {
        autoFill->setPreventNotifications(prevents);
        keyboard->setPreventNotifications(prevents);
    };
    return {kSFAssertionPreventKinvaleKeyboard, [=] { prevent(true); }, [=] { prevent(false); }};
}

}  // namespace

void addRemoteAgentRows(CoreRegistry& registry) {
    const auto addAgent = [&](std::string_view name, int order, auto make) {
        registry.features.push_back({.name = name, .phase = Phase::serverAgent, .order = order, .make = make});
    };
    addAgent("remote interaction", startOrder::remoteInteractionAgent, SDRemoteInteractionAgent::sharedAgent);
    addAgent("remote text", startOrder::remoteTextClient, SDSharedRemoteTextInputClient::sharedClient);
    addAgent("autofill", startOrder::autoFillAgent, SDAutoFillAgent::sharedAgent);
    addRemoteClientRequestRows(registry);
    registry.assertions.push_back(preventKeyboardRow());
    for (DiagnosticWord& word : remoteDiagnosticWords()) registry.diagnosticWords.push_back(std::move(word));
}
