/*
 * Publishes the program's own sessions as an SFLocalDaemon. Each client that attaches gets its own
 * SessionDesk, and its calls are forwarded to the sessions' queue, where the desk does its work.
 */
#include "vuvidir/nearby/ThingAgent.h"

#include "platform/queues/Program.h"
#include "vuvidir/SFLocalDaemon.h"
#include "vuvidir/nearby/SessionDesk.h"

namespace nearby {

namespace {

class ThingAgent final : public SFLocalDaemon {
public:
    explicit ThingAgent(std::shared_ptr<Sessions> sessions) : sessions_(std::move(sessions)) {}

    // The desk ends on its queue, behind the client's last call.
    std::shared_ptr<kondu::Target> attachToClientService() override {
        const std::shared_ptr<Queue> queue = sessions_->queue;
        const auto desk = std::make_shared<std::shared_ptr<kondu::Target>>(
            kondu::targetOf<SFSessionRequests>(std::make_shared<SessionDesk>(sessions_)));
        // The target's handler captures `presence` only to tie it to the target's life. When the
        // target goes, the reset is queued behind the calls already forwarded, and so runs on the
        // desk's own queue.
        const auto presence = std::make_shared<Subscription>([=] { queue->async([desk] { desk->reset(); }); });
        return kondu::makeTarget([queue, desk, presence](kondu::Call call) {
            queue->async([desk, call = std::move(call)] { (*desk)->receive(call); });
        });
    }
    Send attachToLegacyEndpoint(Send) override {
        return [](const Dictionary&) {};
    }

private:
    const std::shared_ptr<Sessions> sessions_;
};

}  // namespace

void serveOwnSessions(std::shared_ptr<Sessions> sessions) {
    // The reference is taken first, because the next line moves `sessions` away.
    Program& program = sessions->queue->program;
    program.publish<SFLocalDaemon>(std::make_shared<ThingAgent>(std::move(sessions)));
}

}  // namespace nearby
