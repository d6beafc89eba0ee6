#pragma once

#include "platform/chatterbase/Broadcaster.h"
#include "platform/kondu/Connection.h"

// The daemon's two ends of a listener's connection. Both live on the main queue. Each notification has the end that
// has gone as its object.

inline constexpr const char* IMLocalObjectDidDisconnectNotification = "IMLocalObjectDidDisconnectNotification";
inline constexpr const char* IMRemoteObjectDidDisconnectNotification = "IMRemoteObjectDidDisconnectNotification";

// Takes a client's requests, and runs each with a context that names this object as where it came from.
class IMLocalObject {
public:
    using Serve = std::function<void(kondu::Call call, const IMMessageContext& context)>;

    // From now on the connection's requests come through it, also if the connection has had another.
    static std::shared_ptr<IMLocalObject> make(const std::shared_ptr<kondu::Connection>& connection, Serve serve);
    // Every local object that was made on it posts its notification.
    static void _portDidBecomeInvalid(kondu::Connection& connection);

    explicit IMLocalObject(std::shared_ptr<kondu::Connection> connection) : connection(std::move(connection)) {}
    void invalidate() const { connection->invalidate(); }

    const std::shared_ptr<kondu::Connection> connection;
};

// Sends listener messages to a client.
class IMRemoteObject final : public kondu::Target {
public:
    explicit IMRemoteObject(const std::shared_ptr<kondu::Connection>& connection);

    void receive(kondu::Call call) override;
    void invalidate();  // ends the connection; the notification comes later
    std::string description() const;

    const int pid;

private:
    const std::shared_ptr<kondu::Connection> connection_;
    const std::shared_ptr<kondu::Target> client_;
};
