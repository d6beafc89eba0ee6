#include "messaging/parleyd/IMDaemonCallInterface.h"

#include <algorithm>

#include "platform/chatterbase/ListenerObjects.h"
#include "platform/chatterbase/MessagingLog.h"
#include "platform/chatterbase/Names.h"
#include "platform/kondu/LauncherLine.h"
#include "platform/launch/NotifyName.h"
#include "platform/queues/Program.h"

namespace {

constexpr Log grant_log{"IMDaemon"};
constexpr Log peer_log{"IMDaemonCallInterface"};

void announceRunning(std::uint64_t state) {
    const NotifyName running(daemonRunningNotifyName);
    running.setState(state);
    running.post();
}

}  // namespace

void IMDaemonCallInterface::acceptIncomingGrantRequests() {
    if (server_ || shuttingDown_) return;
    grant_log.info("Accepting Incoming Grant Requests");
    server_ = kondu::Listener::named(kCHBDaemonAuthGrantPortName, Program::current().mainQueue);
    server_->accepted =
        lifetime_.guard([this](const std::shared_ptr<kondu::Connection>& connection) { accept(*connection); });
    server_->invalidated = lifetime_.guard([this] { handleGrantPortDeath(); });
    server_->resume();
    announceRunning(1);
}

void IMDaemonCallInterface::denyIncomingGrantRequests() {
    shuttingDown_ = true;
    if (const auto server = std::exchange(server_, nullptr)) server->invalidate();
    announceRunning(0);
}

// A port dies in one way only: at once, because its name is not this program's to serve.
void IMDaemonCallInterface::handleGrantPortDeath() const {
    if (shuttingDown_) return;
    warning_log.warning("IMDaemonCallInterface: Could not create server with name: %{public}@",
                        kCHBDaemonAuthGrantPortName);
    warning_log.warning("IMDaemonCallInterface auth port died: %p", this);
    Program::current().exit(-1);
}

void IMDaemonCallInterface::accept(kondu::Connection& connection) {
    const int pid = connection.peer().process;
    connection.message = lifetime_.guard([this](const kondu::Message& message) { handleGrantPortMessage(message); });
    connection.terminationImminent = [pid] {
        peer_log.info("peer(%d) received KONDU_ERROR_TERMINATION_IMMINENT", pid);
    };
    connection.failed = [pid](const Error& error) {
        peer_log.info("received unknown from peer(%d): %{public}s", pid, error);
    };
    connection.invalidated = [pid, &connection] {
        peer_log.info("peer(%d) received KONDU_ERROR_CONNECTION_INVALID", pid);
        IMLocalObject::_portDidBecomeInvalid(connection);
    };
    connection.resume();
}

void IMDaemonCallInterface::handleGrantPortMessage(const kondu::Message& message) {
    const Dictionary& body = message.body;
    if (!body.get("setup-request", false)) return;
    const auto connection = kondu::Connection::current();
    const int pid = connection->peer().process;
    grant_log.info("Incoming peer auth grant request");
    peer_log.debug("received message from peer(%d): %s", pid, body);

    const std::string portName = body.get("portName", "");
    const Dictionary setupInfo = body.get("setupInfo", Dictionary());
    std::optional<Dictionary> response = body.get("plugin-request", false)
                                             ? delegate_.shouldGrantPlugInAccess(connection, portName, setupInfo)
                                             : delegate_.shouldGrantAccess(connection, portName, setupInfo);
    registration_log.notice("Port name request for: %{public}@ from pid: %d granted: %{public}@", portName, pid,
                            flagText(response.has_value()));
    message.reply(response ? Dictionary{{"response", std::move(*response)}} : Dictionary());
}
