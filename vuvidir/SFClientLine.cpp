/*
 * Gives a client one target for its requests, whether the daemon is reached over a connection or
 * runs in the same program. A connection brings replies and calls to the queue by itself. Inside
 * the daemon the service is called directly, so replyingOn() and onQueue() add that hop.
 */
#include "vuvidir/SFClientLine.h"

#include "platform/kondu/Connection.h"
#include "platform/queues/Program.h"
#include "vuvidir/Names.h"
#include "vuvidir/SFLocalDaemon.h"

namespace {

std::shared_ptr<kondu::Target> replyingOn(std::shared_ptr<Queue> queue, std::shared_ptr<kondu::Target> service) {
    return kondu::makeTarget([queue = std::move(queue), service = std::move(service)](kondu::Call call) {
        if (const kondu::Replier reply = call.reply) {
            const auto answered = [queue, reply](kondu::Answer answer) {
                // A program that has ended gets no more replies queued; the caller's reply is
                // abandoned instead.
                if (queue->program.ended()) return reply.abandon();
                queue->async([reply, answer = std::move(answer)] { reply.answer(answer); });
            };
            call.reply = kondu::Replier(answered, [reply] { reply.abandon(); });
        }
        service->receive(std::move(call));
    });
}

}  // namespace

SFClientLine::SFClientLine(std::shared_ptr<Queue> queue, Task interrupted) : queue_(std::move(queue)) {
    if (const auto daemon = queue_->program.find<SFLocalDaemon>()) {
        service_ = replyingOn(queue_, daemon->attachToClientService());
        return;
    }
    connection_ = kondu::Connection::toService(std::string(kSFClientServiceName), queue_);
    // Set before resume(), so that no interruption can come without a handler.
    connection_->interrupted = lifetime_.guard(std::move(interrupted));
    connection_->resume();
    service_ = connection_->remoteTarget();
}

SFClientLine::~SFClientLine() {
    if (connection_) connection_->invalidate();
}

std::shared_ptr<kondu::Target> SFClientLine::onQueue(std::shared_ptr<kondu::Target> object) const {
    // The guard decides at delivery, so a call still queued when the line ends is dropped.
    auto deliver = lifetime_.guard([object](kondu::Call call) { object->receive(std::move(call)); });
    if (connection_) return kondu::makeTarget(deliver);
    return kondu::makeTarget([queue = queue_, deliver](kondu::Call call) {
        queue->async([deliver = deliver, call = std::move(call)]() mutable { deliver(std::move(call)); });
    });
}
