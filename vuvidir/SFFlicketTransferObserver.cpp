/*
 * Connects a client to the transfer-observer service and hands the daemon's calls to the client's
 * handlers. The constructor exports a Receiver for these calls, resumes the connection and
 * establishes it; after an interruption a timer establishes it again.
 */
#include "vuvidir/SFFlicketTransferObserver.h"

#include "platform/kondu/Connection.h"
#include "vuvidir/SDKonduDaemonProtocol.h"

namespace {

// A failed try interrupts the connection and so arms the timer again: the tries go on, a second
// apart, until one succeeds.
constexpr Duration retryDelay = 1s;

}  // namespace

// Calls updated and removed without a test, so a client has to set both.
struct SFFlicketTransferObserver::Receiver final : SFFlicketTransferObserverProtocol {
    void updatedTransfer(const SFFlicketTransfer& transfer) override { updated(transfer); }
    void removedTransfer(const SFFlicketTransfer& transfer) override { removed(transfer); }
    void progressOfTransfer(const std::string& identifier, const Dictionary& progress) override {
        if (progressed) progressed(identifier, progress);
    }

    std::function<void(const SFFlicketTransfer&)> updated, removed;
    decltype(Handlers::progressed) progressed;
};

SFFlicketTransferObserver::SFFlicketTransferObserver(Handlers handlers, std::shared_ptr<Queue> queue)
    : queue_(std::move(queue)),
      connection_(kondu::Connection::toService(std::string(kSFTransferObserverServiceName), queue_)),
      retry_(queue_, [this] { establish(); }) {
    const auto receiver = std::make_shared<Receiver>();
    receiver->updated = lifetime_.guard(std::move(handlers.updated));
    receiver->removed = lifetime_.guard(std::move(handlers.removed));
    // Wrapped only if set, so that the Receiver's own test still finds a missing handler empty.
    if (handlers.progressed) receiver->progressed = lifetime_.guard(std::move(handlers.progressed));
    connection_->exportObject<SFFlicketTransferObserverProtocol>(receiver);
    connection_->interrupted = lifetime_.guard([this, interrupted = std::move(handlers.interrupted)] {
        retry_.arm(retryDelay);
        if (interrupted) interrupted();
    });
    // Comes after the export and the interruption handler, so that both are in place before the
    // first call or failure.
    connection_->resume();
    establish();
}

SFFlicketTransferObserver::~SFFlicketTransferObserver() { connection_->invalidate(); }

// A failure shows as the connection's interruption.
void SFFlicketTransferObserver::establish() {
    connection_->remote<SDKonduDaemonProtocol>()->establishConnectionWithCompletionHandler([](const Error&) {});
}

void SFFlicketTransferObserver::triggerAction(const SFFlicketAction& action) {
    queue_->assertCurrent();
    // The transfer is built on the spot with nothing but its identifier.
    connection_->remote<SDFlicketTransferManagerProtocol>()->transfer({action.transferIdentifier, {}}, action);
}
