/*
 * Sends one request, passes on what the helper says meanwhile, and closes the connection at the
 * reply.
 */
#include "platform/chatter/AgentRequest.h"

#include "platform/queues/Program.h"

AgentRequest::AgentRequest(std::string service, Dictionary request, Handlers handlers)
    : request_(std::move(request)),
      handlers_(std::move(handlers)),
      connection_(kondu::Connection::toService(std::move(service), Program::current().mainQueue)) {
    connection_->sendsWaitForRoom = false;
    connection_->message = lifetime_.guard([this](const kondu::Message& said) {
        if (const auto handler = handlers_.message) handler(said.body);
    });
    ask();
}

void AgentRequest::ask() {
    connection_->send(request_, lifetime_.guard([this](Result<Dictionary> reply) {
        // Counts down from 3, so a helper that keeps dying is asked four times in all; then the
        // error is the reply.
        if (kondu::isFailure(reply.error(), kondu::Failure::interrupted) && repeatsLeft_-- > 0) return ask();
        connection_.reset();
        // The handlers are taken out first, as the call may destroy this object.
        std::exchange(handlers_, {}).replied(std::move(reply));
    }));
}

void AgentRequest::tell(const Dictionary& message) {
    if (connection_) connection_->send(message);
}
