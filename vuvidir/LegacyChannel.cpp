/*
 * Carries messages to and from the daemon's object by one of two ways, chosen at construction: a
 * direct call when the daemon runs in this same program, else a connection to its service. send()
 * stamps each message with the object and function names, and incoming messages reach the handler
 * on the queue. close() cuts both ways and silences the handlers.
 */
#include "vuvidir/LegacyChannel.h"

#include "platform/kondu/Connection.h"
#include "platform/queues/Program.h"
#include "vuvidir/LegacyMessages.h"
#include "vuvidir/Names.h"

LegacyChannel::LegacyChannel(std::string_view object, std::shared_ptr<Queue> queue, SFLocalDaemon::Send received,
                             Task lost)
    : object_(object), queue_(std::move(queue)) {
    const SFLocalDaemon::Send deliver = lifetime_.guard(std::move(received));
    if (const auto daemon = queue_->program.find<SFLocalDaemon>()) {
        sendLocally_ = daemon->attachToLegacyEndpoint([queue = queue_, deliver](Dictionary message) {
            // Posted rather than called, so the client's handler does not run inside the daemon's
            // own call.
            queue->async([deliver, message = std::move(message)] { deliver(message); });
        });
        return;
    }

    connection_ = kondu::Connection::toService(std::string(kSFLegacyServiceName), queue_);
    connection_->message = [deliver](kondu::Message message) { deliver(std::move(message.body)); };
    // A new daemon would not know the object, so an interruption is the end too.
    connection_->interrupted = connection_->invalidated = lifetime_.guard([this, lost = std::move(lost)] {
        // close() may free the closure that holds `lost`, so a copy on the stack is called.
        // Closing first also keeps a later invalidation from calling it twice, and nothing touches
        // the channel afterwards, as the handler may destroy it.
        const Task handler = lost;
        close();
        handler();
    });
    connection_->resume();
}

LegacyChannel::~LegacyChannel() { close(); }

Error LegacyChannel::send(std::string_view function, Dictionary arguments) {
    queue_->assertCurrent();
    arguments[legacy::objectKey] = object_;
    arguments[legacy::functionKey] = function;
    if (connection_) return connection_->send(arguments);
    if (!sendLocally_) return kondu::makeError(kondu::Failure::invalid);
    sendLocally_(std::move(arguments));
    return {};
}

void LegacyChannel::flush(Task left) {
    if (connection_)
        connection_->barrier(std::move(left));
    else
        queue_->async(std::move(left));
}

void LegacyChannel::close() {
    lifetime_.reset();
    sendLocally_ = nullptr;
    // The member is emptied before the connection is invalidated, so a second close(), as from the
    // destructor, finds nothing to do.
    if (const auto connection = std::exchange(connection_, nullptr)) connection->invalidate();
}
