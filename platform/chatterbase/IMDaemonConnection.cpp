/*
 * Registers a client with the messaging daemon, passes on what the daemon says and sends it
 * requests. connect() sends the set-up request, and its reply goes to answered(). An interruption
 * arms a timer that runs connect() again, with isRegistered_ as the link: a reply with set-up
 * information sets it, an interruption clears it.
 */
#include "platform/chatterbase/IMDaemonConnection.h"

#include "platform/chatterbase/Names.h"
#include "platform/queues/Program.h"

IMDaemonConnection::IMDaemonConnection(std::string listenerID, ListenerSetup setup)
    : listenerID_(std::move(listenerID)),
      setup_(std::move(setup)),
      connection_(kondu::Connection::toService(kCHBDaemonAuthGrantPortName, Program::current().mainQueue)),
      reconnection_(Program::current().mainQueue, [this] { connect(); }) {
    connection_->exportTarget(kondu::makeTarget(lifetime_.guard([this](const kondu::Call& call) {
        if (heard) heard(call.method, call.arguments);
    })));
    // The first loss after a registration finds the flag true and retries after 0 s; a further one
    // before the next good reply finds it false and waits 1 s.
    connection_->interrupted = lifetime_.guard([this] {
        // A daemon that cannot be started is not asked for without a pause.
        reconnection_.arm(std::exchange(isRegistered_, false) ? 0s : 1s);
    });
}

IMDaemonConnection::~IMDaemonConnection() { connection_->invalidate(); }

void IMDaemonConnection::connect() {
    connection_->send({{"setup-request", true}, {"portName", listenerID_}, {"setupInfo", recordFields::encode(setup_)}},
                      lifetime_.guard([this](const Result<Dictionary>& reply) { answered(reply); }));
}

void IMDaemonConnection::answered(const Result<Dictionary>& reply) {
    if (kondu::isFailure(reply.error(), kondu::Failure::interrupted)) return;  // we register again
    // A reply without a "response" dictionary counts as a refusal and becomes accessDenied, while
    // a failed request hands on its own error.
    const Dictionary* information = reply ? reply->find<Dictionary>("response") : nullptr;
    isRegistered_ = information != nullptr;
    if (information && registered) registered(*information);
    if (!information && failed)
        failed(reply ? posixError(posix::accessDenied, "this program may not use the messaging daemon")
                     : reply.error());
}

void IMDaemonConnection::send(std::string name, Array arguments, Served served) {
    kondu::Replier reply;
    if (served) reply = kondu::Replier(lifetime_.guard(std::move(served)));
    connection_->remoteTarget()->receive({std::move(name), std::move(arguments), std::move(reply)});
}
