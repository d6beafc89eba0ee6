/*
 * Registers the client service's methods for assertions and diagnostics. serveCoreRequest wraps
 * the connection in a new CoreRequests for each call, and that object works on what the
 * connection's server shares among its clients: the assertion counts, the diagnostic words and the
 * state dump.
 */
#include "Daemon/core/ClientRequestsCore.h"

#include "Daemon/core/SDKonduServer.h"
#include "platform/values/Text.h"
#include "vuvidir/ClientRequests.h"
#include "vuvidir/Errors.h"
#include "vuvidir/Names.h"

namespace {

bool begins(std::string_view command, const DiagnosticWord& row) {
    // substr clamps to the command's length, so a command shorter than the word does not match:
    // "POST" against "postdelay" compares four letters with nine.
    const std::string_view head = command.substr(0, row.word.size());
    return row.letterCase == DiagnosticWord::Case::ignored ? equalIgnoringCase(head, row.word) : head == row.word;
}

// Serves one call of one client.
class CoreRequests final : public SFCoreRequests {
public:
    explicit CoreRequests(SDKonduConnection& client) : client_(client) {}

    void activateAssertionWithIdentifier(std::string identifier) override {
        // A client counts once per assertion, however often it asks; a second claim would raise
        // the count of holders.
        if (client_.holds(identifier)) return;
        if (Subscription claim = client_.server.assertions.hold(identifier))
            client_.hold(std::move(identifier), std::move(claim));
        else
            gLogCategory_SDKonduConnection.error("### Unknown assertion %@", identifier);
    }

    void diagnosticControl(std::string command, kondu::Reply<Error> completion) override {
        // Row order decides, not the longest word. "POSTDELAY 2" with the word "postdelay" leaves
        // " 2": the space stays in the rest.
        for (const DiagnosticWord& row : client_.server.registry->diagnosticWords)
            if (begins(command, row)) return completion(row.handler(std::string_view(command).substr(row.word.size())));
        completion(SFStatusError(kSFStatusUnsupported));
    }

    void diagnosticShow(std::string what, kondu::Reply<std::string, Error> completion) override {
        client_.server.stateDump(std::move(what), [completion](std::string text) { completion(std::move(text), {}); });
    }

private:
    SDKonduConnection& client_;
};

void serveCoreRequest(SDKonduConnection& client, kondu::Call call) {
    kondu::targetOf<SFCoreRequests>(std::make_shared<CoreRequests>(client))->receive(std::move(call));
}

}  // namespace

void addCoreRequestRows(CoreRegistry& registry) {
    registry.requests.push_back(
        {"activateAssertionWithIdentifier", "ActivateAssertion", kSFEntitlementClient, serveCoreRequest});
    registry.requests.push_back(
        {"diagnosticControl", "DiagnosticControl", kSFEntitlementDiagnostics, serveCoreRequest});
    registry.requests.push_back({"diagnosticShow", "DiagnosticShow", kSFEntitlementDiagnostics, serveCoreRequest});
}
