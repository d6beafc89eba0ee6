#include "Daemon/setup-agents/remote/RemoteClientRequests.h"

#include "Daemon/core/SDKonduServer.h"
#include "Daemon/setup-agents/remote/SDAutoFillAgent.h"
#include "Daemon/setup-agents/remote/SDRemoteInteractionAgent.h"
#include "platform/queues/Program.h"
#include "vuvidir/ClientRequests.h"
#include "vuvidir/Errors.h"
#include "vuvidir/Names.h"

namespace {

// What a client holds. Each is taken back from its agent when the client has gone.
struct HeldKeyboardSession : KeyboardSession {
    using KeyboardSession::KeyboardSession;
    Subscription started;
};
struct HeldHelper {
    GrantingDesk::Helper number;
    Subscription started;
};

// Serves one call of one client.
class RemoteClientRequests final : public SFRemoteInteractionRequests,
                                   public SFAutoFillHelperRequests,
                                   public SFRemoteTriggerRequests {
    using Done = kondu::Reply<Error>;
    using Listener = std::shared_ptr<SFKonduInterface>;

public:
    RemoteClientRequests(SDKonduConnection& client, std::string_view label) : client_(client), label_(label) {}

    void remoteInteractionSessionActivate(std::optional<Uuid> peer, Listener listener, Done done) override {
        if (client_.find<HeldKeyboardSession>()) return done({});
        if (!listener) return finish(done, SFStatusError(kSFStatusParameter));
        const auto session = std::make_shared<HeldKeyboardSession>(
            client_.server.dispatchQueue, peer ? std::optional(SFDevice{.identifier = *peer}) : std::nullopt, listener);
        const auto agent = SDRemoteInteractionAgent::sharedAgent();
        if (const Error error = agent->sessionStart(*session).error()) return finish(done, error);
        session->started = Subscription([agent, started = session.get()] { agent->sessionStop(*started); });
        client_.keep(session);
        done({});
    }
    void remoteInteractionSessionClearText(Done done) override { sendKeys(done, TextOperation::clear); }
    void remoteInteractionSessionCommitText(Done done) override { sendKeys(done, TextOperation::commit); }
    void remoteInteractionSessionDeleteTextBackward(Done done) override { sendKeys(done, TextOperation::backspace); }
    void remoteInteractionSessionInsertText(std::string text, Done done) override {
        sendKeys(done, TextOperation::insert, std::move(text));
    }
    void remoteInteractionSessionSetText(std::string text, Done done) override {
        sendKeys(done, TextOperation::set, std::move(text));
    }
    void remoteInteractionSessionSendPayload(Dictionary data, Done done) override {
        const auto session = client_.find<HeldKeyboardSession>();
        finish(done, session ? session->sendPayload(data) : SFStatusError(kSFStatusNotPrepared));
    }

    void autoFillHelperActivate(Listener listener, Done done) override {
        if (client_.find<HeldHelper>()) return done({});
        if (!listener) return finish(done, SFStatusError(kSFStatusParameter));
        const auto agent = SDAutoFillAgent::sharedAgent();
        const GrantingDesk::Helper number = agent->granting()->helperStart(std::move(listener));
        Subscription started([agent, number, queue = client_.server.dispatchQueue] {
            if (agent->granting() && !queue->program.ended()) agent->granting()->helperStop(number);
        });
        client_.keep(std::make_shared<HeldHelper>(HeldHelper{number, std::move(started)}));
        done({});
    }
    void autoFillHelperDidPickUsername(std::string username, std::string password, Error error, Done done) override {
        tellDesk(done, &GrantingDesk::didPickUsername, std::move(username), std::move(password), std::move(error));
    }
    void autoFillHelperTryPIN(std::string pin, Done done) override {
        tellDesk(done, &GrantingDesk::tryPIN, std::move(pin));
    }
    void autoFillHelperUserNotificationDidActivate(std::optional<Uuid> device, Done done) override {
        tellDesk(done, &GrantingDesk::userNotificationDidActivate, device);
    }
    void autoFillHelperUserNotificationDidDismiss(Uuid device, Done done) override {
        tellDesk(done, &GrantingDesk::userNotificationDidDismiss, device);
    }

    void triggerProximityAutoFillDetectedWithURL(std::string url, Done done) override {
        gLogCategory_SDKonduConnection.info("Triggering AutoFill detected with URL");
        done(SDAutoFillAgent::sharedAgent()->triggerProximityAutoFillDetectedWithURL(url));
    }
    void testKinvaleKeyboardBegin(bool begins, Done done) override {
        const auto agent = SDRemoteInteractionAgent::sharedAgent();
        begins ? agent->handleInputDidBeginWithFlags(0, {}) : agent->handleInputDidEndWithFlags(0, {});
        done({});
    }

private:
    void sendKeys(const Done& done, TextOperation operation, std::string text = {}) {
        const auto session = client_.find<HeldKeyboardSession>();
        finish(done, session ? session->sendKeys(operation, std::move(text)) : SFStatusError(kSFStatusNotPrepared));
    }

    void tellDesk(const Done& done, auto message, auto... arguments) {
        const auto helper = client_.find<HeldHelper>();
        if (!helper) return finish(done, SFStatusError(kSFStatusNotPrepared));
        (SDAutoFillAgent::sharedAgent()->granting()->*message)(helper->number, std::move(arguments)...);
        done({});
    }

    void finish(const Done& done, const Error& error) {
        if (error) gLogCategory_SDKonduConnection.error("### %{public}@ failed: %d", label_, error.code);
        done(error);
    }

    SDKonduConnection& client_;
    const std::string_view label_;
};

template <class Requests>
void addRowsOf(CoreRegistry& registry, std::string_view entitlement,
               std::initializer_list<std::pair<std::string_view, std::string_view>> methodsAndLabels) {
    for (const auto& row : methodsAndLabels) {
        const auto serve = [label = row.second](SDKonduConnection& client, kondu::Call call) {
            kondu::targetOf<Requests>(std::make_shared<RemoteClientRequests>(client, label))->receive(std::move(call));
        };
        registry.requests.push_back({row.first, row.second, entitlement, serve});
    }
}

}  // namespace

void addRemoteClientRequestRows(CoreRegistry& registry) {
    addRowsOf<SFRemoteInteractionRequests>(
        registry, kSFEntitlementRemoteInteraction,
        {{"remoteInteractionSessionActivate", "RemoteInteractionSessionActivate"},
         {"remoteInteractionSessionClearText", "RemoteInteractionSessionClearText"},
         {"remoteInteractionSessionCommitText", "RemoteInteractionSessionCommitText"},
         {"remoteInteractionSessionDeleteTextBackward", "RemoteInteractionSessionDeleteTextBackward"},
         {"remoteInteractionSessionInsertText", "RemoteInteractionSessionInsertText"},
         {"remoteInteractionSessionSetText", "RemoteInteractionSessionSetText"},
         {"remoteInteractionSessionSendPayload", "RemoteInteractionSessionSendPayload"}});
    addRowsOf<SFAutoFillHelperRequests>(
        registry, kSFEntitlementRemoteInteraction,
        {{"autoFillHelperActivate", "AutoFillHelperActivate"},
         {"autoFillHelperDidPickUsername", "AutoFillHelperDidPickUsername"},
         {"autoFillHelperTryPIN", "AutoFillHelperTryPIN"},
         {"autoFillHelperUserNotificationDidActivate", "AutoFillHelperNotificationDidActivate"},
         {"autoFillHelperUserNotificationDidDismiss", "AutoFillHelperNotificationDidDismiss"}});
    addRowsOf<SFRemoteTriggerRequests>(registry, kSFEntitlementClient,
                                       {{"triggerProximityAutoFillDetectedWithURL", "TriggerProximityAutoFillDetected"},
                                        {"testKinvaleKeyboardBegin", "TestKinvaleKeyboardBegin"}});
}
