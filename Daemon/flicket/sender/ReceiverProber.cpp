/*
 * Sends a receiver one Discover request and gives the delegate one closing event with the answer,
 * the error or neither, plus the certificate chain of the link. Each attempt first takes a turn
 * from the ProbeTurns that all probes of one prober share, then resolves and posts, and a retry
 * queues for a turn again. The Subscription returned by probe() holds the probe and stops it.
 */
#include "Daemon/flicket/sender/ReceiverProber.h"

#include "Daemon/flicket/sender/ReceiverLink.h"
#include "Daemon/flicket/support/FlicketErrors.h"
#include "Daemon/flicket/support/FlicketProtocol.h"
#include "Daemon/metrics/FlicketMetrics.h"
#include "Daemon/status/Preferences.h"
#include "platform/values/Archive.h"
#include "vuvidir/Logs.h"

namespace {

// The browser asks again soon after the last failure, while a pause here would grow to many minutes.
constexpr ReceiverLink::Limits probeLimits{.requestTime = 15s, .failures = 4};

// One receiver's probe, until its one event.
class Probe : public std::enable_shared_from_this<Probe> {
public:
    Probe(const SFNode& node, PeerProber::Delegate delegate, std::shared_ptr<ProbeTurns> turns)
        : person_(node), delegate_(std::move(delegate)), turns_(std::move(turns)) {}

    void start() {
        // Built here and not in the constructor, because the callbacks bind to the shared owner,
        // which exists only after make_shared has returned.
        link_.emplace(
            person_, kFlicketOperationDiscover, probeLimits,
            ReceiverLink::Events{.resolved = weakly(this, std::mem_fn(&Probe::discover)),
                                 .declined = weakly(this, [](Probe& self) { self.end(kSFOperationEventCancelled); }),
                                 .broken = weakly(this, std::mem_fn(&Probe::didFail)),
                                 .failed = weakly(this, std::mem_fn(&Probe::fail)),
                                 .retry = weakly(this, std::mem_fn(&Probe::takeTurn))});
        takeTurn();
    }

    void stop() {
        // The turn goes first: its task calls link_->resolve() through a bare this, and must not
        // run once the link is gone.
        turn_.cancel();
        link_.reset();
    }

private:
    void takeTurn() {
        turn_ = turns_->take([this] { link_->resolve(); });
    }

    void discover() {
        link_->post(
            kFlicketOperationDiscover, link_->validationRecord(),
            weakly(this, [](Probe& self, const Dictionary& answer) { self.end(kSFOperationEventFinished, answer); }));
    }

    void didFail(const Error& error) {
        logFlicketInterfaceFailure(disableZPLK());
        flicket_log.error("Connection to %@ failed (%@)", person_.serviceName, error);
        // A receiver that was killed is still announced. The browser hides it, and probes it at its own pace.
        const bool refused = error.underlying().is(posix::domain, posix::connectionRefused);
        refused ? fail(error) : link_->retry(error);
    }

    void fail(const Error& error) {
        const Error reported = asSharingOperationError(error);
        flicket_log.error("Request to %@ ended with %@, caused by %@", person_.realName, reported,
                          reported.underlying());
        end(kSFOperationEventErrorOccurred, {{kSFOperationErrorKey, archive(reported)}});
    }

    void end(SFOperationEvent event, const Dictionary& results = {}) {
        // The chain is copied out before stop() destroys the link that holds it. The delegate
        // comes last, when the probe has nothing left to do.
        const CertificateChain trust = link_->serverTrust();
        stop();
        delegate_(event, results, trust);
    }

    const SFNode person_;
    const PeerProber::Delegate delegate_;
    const std::shared_ptr<ProbeTurns> turns_;
    Subscription turn_;
    std::optional<ReceiverLink> link_;
};

}  // namespace

Subscription ReceiverProber::probe(const SFNode& node, Delegate delegate) {
    const auto probe = std::make_shared<Probe>(node, std::move(delegate), turns_);
    probe->start();
    return Subscription([probe] { probe->stop(); });
}
