#pragma once

#include "platform/chatterbase/ListenerSetup.h"
#include "platform/kondu/Connection.h"
#include "platform/queues/Timer.h"

// A client's end of the messaging daemon: it registers as a listener, and again whenever the daemon was lost. Lives on
// the main queue, where its handlers come. Set them, then connect().
class IMDaemonConnection {
public:
    IMDaemonConnection(std::string listenerID, ListenerSetup setup);
    ~IMDaemonConnection();

    // After each registration, with the set-up information. What was asked before may not have been served.
    std::function<void(const Dictionary& information)> registered;
    std::function<void(const std::string& name, const Array& arguments)> heard;  // each listener message
    std::function<void(const Error&)> failed;  // the program is not let in, or the device has no such daemon

    void connect();  // starts the daemon if need be

    // `served` comes after all that the request has told this listener at once. Its error says that the request was
    // refused (kondu::Failure::unanswered), makes no sense (badCall), or that the daemon was lost (interrupted).
    using Served = std::function<void(const kondu::Answer&)>;
    void send(std::string name, Array arguments = {}, Served served = {});

private:
    void answered(const Result<Dictionary>& reply);

    const std::string listenerID_;
    const ListenerSetup setup_;
    const std::shared_ptr<kondu::Connection> connection_;
    Timer reconnection_;
    bool isRegistered_ = false;
    Lifetime lifetime_;
};
