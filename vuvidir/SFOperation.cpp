/*
 * Drives an operation in the daemon over a message channel: the public constructors send create,
 * later calls send their own messages, and events come back through received() to the handler. A
 * failed send or a lost channel goes to fail(), which cancels the operation and reports an error
 * event.
 */
#include "vuvidir/SFOperation.h"

#include "platform/values/Archive.h"
#include "vuvidir/Errors.h"
#include "vuvidir/LegacyMessages.h"

SFOperation::SFOperation(Handler handler, std::shared_ptr<Queue> queue)
    : handler_(std::move(handler)),
      queue_(std::move(queue)),
      channel_(
          legacy::operationObject, queue_, [this](const Dictionary& message) { received(message); },
          [this] { fail(SFStatusError(kSFStatusNoConnection)); }) {}

SFOperation::SFOperation(std::string_view kind, Handler handler, std::shared_ptr<Queue> queue)
    : SFOperation(std::move(handler), std::move(queue)) {
    isTransfer_ = kind == kSFOperationKindSender;
    send(legacy::create, {{legacy::kindKey, kind}});
}

SFOperation::SFOperation(Announced receiver, Handler handler, std::shared_ptr<Queue> queue)
    : SFOperation(std::move(handler), std::move(queue)) {
    isTransfer_ = true;
    send(legacy::create, {{legacy::operationKey, receiver.results.get(legacy::operationKey, "")}});
}

void SFOperation::setProperty(const Value& value, std::string_view key) {
    send(legacy::setProperty, {{legacy::nameKey, key}, {legacy::valueKey, legacy::toMessageValue(key, value)}});
}

void SFOperation::resume() { send(legacy::resume); }

void SFOperation::flush(Task left) { channel_.flush(std::move(left)); }

void SFOperation::cancel() {
    ended_ = true;
    channel_.close();
    lifetime_.reset();
}

void SFOperation::send(std::string_view function, Dictionary arguments) {
    if (ended_) return;
    if (const Error error = channel_.send(function, std::move(arguments))) fail(error);
}

void SFOperation::received(const Dictionary& message) {
    const auto event = message.at(legacy::eventsKey).to<std::int64_t>();
    // Remembered so that a transfer that has ended does not report the later loss of its channel
    // as an error.
    transferEnded_ |= isTransfer_ && event && SFOperationEventIsTerminal(*event);
    // The copy keeps the handler alive even if it destroys this operation.
    if (const Handler handler = handler_; handler && event)
        handler(SFOperationEvent{*event}, legacy::resultsIn(message));
}

void SFOperation::fail(const Error& error) {
    // Comes before the guard below is made, since it resets the lifetime and would revoke that
    // guard with the rest.
    cancel();
    if (!handler_ || transferEnded_) return;
    // Queued, so that the handler does not run inside the call that failed, such as a
    // constructor's send.
    queue_->async(lifetime_.guard([handler = handler_, error] {
        handler(kSFOperationEventErrorOccurred, {{kSFOperationErrorKey, archive(error)}});
    }));
}
