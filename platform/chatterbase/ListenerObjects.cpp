/*
 * Wraps the daemon's side of a listener connection in two objects, one that takes requests and one
 * that sends messages. make() records each local object in the connection's context, where
 * _portDidBecomeInvalid() finds it again to post its notification. The remote object posts its own
 * from invalidate().
 */
#include "platform/chatterbase/ListenerObjects.h"

#include "platform/chatterbase/MessagingLog.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/queues/Program.h"

namespace {

using LocalObjects = std::vector<std::weak_ptr<IMLocalObject>>;  // the context of a connection

// Other failures pass without a word.
void warnOfLostMessage(const Error& error) {
    if (kondu::isFailure(error, kondu::Failure::tooLarge))
        warning_log.warning("A listener message was not sent: %{public}@", error);
}

}  // namespace

std::shared_ptr<IMLocalObject> IMLocalObject::make(const std::shared_ptr<kondu::Connection>& connection, Serve serve) {
    const auto object = std::make_shared<IMLocalObject>(connection);
    if (!connection->context.has_value()) connection->context = LocalObjects();
    // The list holds weak pointers, since each object owns its connection and strong ones would
    // form a cycle. The context must hold nothing but this list, or the cast throws.
    std::any_cast<LocalObjects&>(connection->context).push_back(object);
    connection->exportTarget(kondu::makeTarget([serve = std::move(serve), context = IMMessageContext{object}](
                                                   kondu::Call call) { serve(std::move(call), context); }));
    return object;
}

void IMLocalObject::_portDidBecomeInvalid(kondu::Connection& connection) {
    const auto* objects = std::any_cast<LocalObjects>(&connection.context);
    // The conditional yields a copy, so an observer may make another object on this connection
    // during the loop.
    for (const auto& weak : objects ? *objects : LocalObjects())
        if (const auto object = weak.lock())
            NotificationCenter::current()->post(IMLocalObjectDidDisconnectNotification, object.get());
}

IMRemoteObject::IMRemoteObject(const std::shared_ptr<kondu::Connection>& connection)
    : pid(connection->peer().process), connection_(connection), client_(connection->remoteTarget(warnOfLostMessage)) {}

void IMRemoteObject::receive(kondu::Call call) { client_->receive(std::move(call)); }

void IMRemoteObject::invalidate() {
    // Posting through the queue keeps observers from running inside invalidate().
    Program::current().mainQueue->async(weakly(this, [](IMRemoteObject& self) {
        NotificationCenter::current()->post(IMRemoteObjectDidDisconnectNotification, &self);
    }));
    connection_->invalidate();
}

std::string IMRemoteObject::description() const { return "<IMRemoteObject of process " + std::to_string(pid) + ">"; }
