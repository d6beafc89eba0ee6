#include "Daemon/flicket/sender/SenderRows.h"

#include "Daemon/core/CoreRegistry.h"
#include "Daemon/flicket/peers/PeerProber.h"
#include "Daemon/flicket/sender/GeneratedFiles.h"
#include "Daemon/flicket/sender/ProbeTurns.h"
#include "Daemon/flicket/sender/SDFlicketSession.h"
#include "platform/queues/Program.h"

namespace {

struct Probe final : SDFlicketClientDelegate {
    PeerProber::Delegate delegate;
    Subscription turn;

    void flicketClient(SDFlicketClient* client, SFOperationEvent event, const Dictionary& results) override {
        delegate(event, results, client->secTrustRef());
    }
};

struct Prober final : PeerProber {
    Subscription probe(const SFNode& node, Delegate delegate) override {
        const auto probe = std::make_shared<Probe>();
        probe->delegate = std::move(delegate);
        const auto client = std::make_shared<SDFlicketClient>(node, Array(), SDFlicketClient::Role::discovery);
        client->delegate = probe;
        probe->turn = turns_->take([client = client.get()] { client->start(); });
        return Subscription([probe, client] {
            probe->turn.cancel();
            client->stop();
        });
    }

private:
    const std::shared_ptr<ProbeTurns> turns_ = std::make_shared<ProbeTurns>();
};

}  // namespace

void addSenderRows(CoreRegistry& registry) {
    GeneratedFiles::removeLeftovers();
    Program::current().publish<PeerProber>(std::make_shared<Prober>());
    // The daemon runs as its clients' user and in no sandbox, so it has no use for their sandbox extensions.
    registry.workers.sender = [](const SFNode& person, Array items, Dictionary /*sandboxExtensions*/) {
        return std::make_shared<SDFlicketSession>(person, std::move(items));
    };
}
