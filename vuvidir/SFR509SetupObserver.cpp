/*
 * Keeps a connection to conveyd, through which the delegate receives the daemon's calls and the
 * user's taps go back. Each interruption is counted as a failure by the backoff, which calls
 * establish() again on the same connection until the daemon confirms.
 */
#include "vuvidir/SFR509SetupObserver.h"

#include "platform/kondu/Connection.h"
#include "vuvidir/SDKonduDaemonProtocol.h"

SFR509SetupObserver::SFR509SetupObserver(SFR509UIProtocol& delegate, std::shared_ptr<Queue> queue)
    : delegate_(delegate), queue_(std::move(queue)), retry_(queue_, [this] { establish(); }) {}

void SFR509SetupObserver::activate() {
    if (connection_) return;
    connection_ = kondu::Connection::toService(std::string(kSFR509SetupServiceName), queue_);
    // The delegate stays its owner's: the empty deleter keeps the connection from destroying it.
    connection_->exportObject<SFR509UIProtocol>(std::shared_ptr<SFR509UIProtocol>(&delegate_, [](auto*) {}));
    connection_->incoming = lifetime_.guard(
        [](const std::shared_ptr<kondu::Target>& delegate, kondu::Call call) { delegate->receive(std::move(call)); });
    connection_->interrupted = lifetime_.guard([this] {
        // Nobody is left who would take down what is shown.
        if (std::exchange(established_, false)) delegate_.showPairingFailure();
        retry_.failed();
    });
    connection_->resume();
    establish();
}

// A failure shows as the connection's interruption.
void SFR509SetupObserver::establish() {
    connection_->remote<SDKonduDaemonProtocol>()->establishConnectionWithCompletionHandler(
        lifetime_.guard([this](const Error& error) {
            if (error) return;
            established_ = true;
            retry_.succeeded();
        }));
}

void SFR509SetupObserver::invalidate() {
    // First, so that the guarded callbacks are silent before the connection is taken down.
    lifetime_.reset();
    retry_.cancel();
    if (const auto connection = std::exchange(connection_, nullptr)) connection->invalidate();
}

void SFR509SetupObserver::pairTapped() {
    // Without a connection a tap is dropped, not kept for later.
    if (connection_) connection_->remote<SDR509AgentProtocol>()->pairTapped();
}

void SFR509SetupObserver::enableBluetoothTapped() {
    if (connection_) connection_->remote<SDR509AgentProtocol>()->enableBluetoothTapped();
}
