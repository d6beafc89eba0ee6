#include "vuvidir/SFClient.h"

#include "platform/kondu/Connection.h"
#include "platform/queues/Program.h"
#include "vuvidir/Names.h"
#include "vuvidir/SFLocalDaemon.h"

namespace {

std::shared_ptr<kondu::Target> replyingOn(std::shared_ptr<Queue> queue, std::shared_ptr<kondu::Target> service) {
    return kondu::makeTarget([queue = std::move(queue), service = std::move(service)](kondu::Call call) {
        if (const kondu::Replier reply = call.reply) {
            const auto answered = [queue, reply](kondu::Answer answer) {
                if (queue->program.ended()) return reply.abandon();
                queue->async([reply, answer = std::move(answer)] { reply.answer(answer); });
            };
            call.reply = kondu::Replier(answered, [reply] { reply.abandon(); });
        }
        service->receive(std::move(call));
    });
}

}  // namespace

SFClient::SFClient(std::shared_ptr<Queue> queue) : queue_(std::move(queue)) {
    const auto service = connect();
    core_ = kondu::makeProxy<SFCoreRequests>(service);
    account_ = kondu::makeProxy<SFAccountRequests>(service);
}

SFClient::~SFClient() {
    if (connection_) connection_->invalidate();
}

std::shared_ptr<kondu::Target> SFClient::connect() {
    if (const auto daemon = queue_->program.find<SFLocalDaemon>())
        return replyingOn(queue_, daemon->attachToClientService());
    connection_ = kondu::Connection::toService(std::string(kSFClientServiceName), queue_);
    connection_->interrupted = lifetime_.guard([this] { interrupted(); });
    connection_->resume();
    return connection_->remoteTarget();
}

void SFClient::interrupted() {
    for (const auto& identifier : assertions_) core_->activateAssertionWithIdentifier(identifier);
    if (const Task handler = interruptionHandler) handler();
}

void SFClient::activateAssertionWithIdentifier(std::string identifier) {
    queue_->assertCurrent();
    assertions_.push_back(identifier);
    core_->activateAssertionWithIdentifier(std::move(identifier));
}

void SFClient::diagnosticControl(std::string command, kondu::Reply<Error> completion) {
    core_->diagnosticControl(std::move(command), std::move(completion));
}

void SFClient::diagnosticShow(std::string what, kondu::Reply<std::string, Error> completion) {
    core_->diagnosticShow(std::move(what), std::move(completion));
}
