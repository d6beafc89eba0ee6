/*
 * Registers the account methods of the client service and answers them from the account agent. A
 * row leads a call through serveQuestion or straight to serveAccountRequest, which looks up the
 * agent in the Program and has a new AccountRequests receive the call. Records and status are
 * answered at once, while the other two methods hand their completion to the agent.
 */
#include "Daemon/core/ClientRequestsAccount.h"

#include "platform/queues/Program.h"
#include "vuvidir/ClientRequests.h"
#include "vuvidir/Errors.h"
#include "vuvidir/Names.h"

namespace {

// Serves one call.
class AccountRequests final : public SFAccountRequests {
public:
    explicit AccountRequests(AccountRequestProvider& agent) : agent_(agent) {}

    void accountForVelmarID(std::string velmarID, RecordReply completion) override {
        answerAccount(agent_.accountForVelmarID(velmarID), completion);
    }
    void myAccount(RecordReply completion) override { answerAccount(agent_.myAccount(), completion); }
    void personInfoWithEmailOrPhone(std::string emailOrPhone, RecordReply completion) override {
        agent_.personInfoWithEmailOrPhone(emailOrPhone, std::move(completion));
    }
    void requestWithInfo(Dictionary info, kondu::Reply<Dictionary, Error> completion) override {
        agent_.requestWithInfo(info, std::move(completion));
    }
    void statusInfo(kondu::Reply<Dictionary, Error> completion) override { completion(agent_.statusInfo(), {}); }

private:
    // A null record still goes out, together with kSFStatusNoAccount, so a client can tell a
    // missing account from a good answer.
    static void answerAccount(const Value& record, const RecordReply& completion) {
        completion(record, record.isNull() ? SFStatusError(kSFStatusNoAccount) : Error());
    }

    AccountRequestProvider& agent_;
};

void serveAccountRequest(SDKonduConnection&, kondu::Call call) {
    // Looked up for each call, so an agent published after the rows were added is found; until
    // then the client gets kSFStatusNotPrepared.
    const auto agent = Program::current().find<AccountRequestProvider>();
    if (!agent) return call.reply.fail(SFStatusError(kSFStatusNotPrepared));
    kondu::targetOf<SFAccountRequests>(std::make_shared<AccountRequests>(*agent))->receive(std::move(call));
}

// A question whose answer nobody waits for is not put to the agent.
void serveQuestion(SDKonduConnection& client, kondu::Call call) {
    if (call.reply) serveAccountRequest(client, std::move(call));
}

}  // namespace

void addAccountRequestRows(CoreRegistry& registry) {
    auto& rows = registry.requests;
    rows.push_back({"accountForVelmarID", "AccountForVelmarID", kSFEntitlementClient, serveQuestion});
    rows.push_back({"myAccount", "MyAccount", kSFEntitlementClient, serveQuestion});
    rows.push_back({"personInfoWithEmailOrPhone", "PersonInfo", kSFEntitlementClient, serveQuestion});
    // Skips the test for a reply: such a request reaches the agent even when the client waits for
    // no answer.
    rows.push_back({"requestWithInfo", "RequestWithInfo", kSFEntitlementClient, serveAccountRequest});
    rows.push_back({"statusInfo", "StatusInfo", kSFEntitlementClient, serveQuestion});
}
