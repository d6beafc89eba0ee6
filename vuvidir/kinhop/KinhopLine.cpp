/*
 * Keeps a daemon connection usable by repeating a handshake: once at the start, again after the
 * loss of an established connection, and after a refusal until the attempts run out.
 */
#include "vuvidir/kinhop/KinhopLine.h"

#include "vuvidir/SDKonduDaemonProtocol.h"

KinhopLine::KinhopLine(std::string_view service, std::shared_ptr<kondu::Target> client, std::shared_ptr<Queue> queue,
                       Handlers handlers)
    : connection_(kondu::Connection::toService(std::string(service), std::move(queue))),
      handlers_(std::move(handlers)) {
    connection_->exportTarget(std::move(client));
    connection_->interrupted = lifetime_.guard([this] {
        // A loss during a handshake is left to that handshake's own error reply, so two never run
        // at once.
        if (!std::exchange(established_, false)) return;
        establish();
        if (const Task handler = handlers_.interrupted) handler();
    });
    connection_->resume();
    establish();
}

KinhopLine::~KinhopLine() { connection_->invalidate(); }

void KinhopLine::establish() {
    ++attempts_;
    remote<SDKonduDaemonProtocol>()->establishConnectionWithCompletionHandler(
        lifetime_.guard([this](const Error& error) {
            if (!error) {
                established_ = true;
                attempts_ = 0;
                // Called through a copy, because the handler may destroy this object and its
                // handlers with it.
                return Task(handlers_.established)();
            }
            // The third refusal in a row ends it; a success sets the count back.
            if (attempts_ < attemptsMax) return establish();
            if (const auto handler = handlers_.ended) handler(error);
        }));
}
