#include "notewaved/NWDServer.h"

#include "notewaved/ClientOfLocalNoteServer.h"
#include "platform/log/Log.h"
#include "platform/queues/Program.h"

namespace {

constexpr Log server_log{"NWDServer"};

}  // namespace

NWDServer::NWDServer(const notewaved_configuration& configuration) : target_(configuration.targetQueue) {}

void NWDServer::setServiceName(std::string name) {
    target_->assertCurrent();
    if (started_) return server_log.error("Error: Service name set but already started. Ignoring.");
    if (invalid_) return server_log.error("Error: Service name set but connection is invalid. Ignoring.");
    serviceName_ = std::move(name);
}

void NWDServer::setMakeNewClient(MakeNewClient makeNewClient) {
    target_->assertCurrent();
    if (started_) return server_log.error("Error: Setting new client handler set but already started. Ignoring.");
    if (invalid_) return server_log.error("Error: Setting new client handler set but connection is invalid. Ignoring.");
    makeNewClient_ = std::move(makeNewClient);
}

void NWDServer::start() {
    target_->assertCurrent();
    if (invalid_) return;
    if (!makeNewClient_) return server_log.error("Error: Starting before make new client is set");
    if (std::exchange(started_, true)) return;

    Program& program = target_->program;
    conn_ = serviceName_.empty() ? kondu::Listener::anonymous(program.makeQueue("com.velmar.notewaved.kondu", target_))
                                 : kondu::Listener::named(
                                       serviceName_, program.makeQueue("com.velmar.notewaved.kondu.service", target_));
    conn_->accepted = weakly(this, [](NWDServer& self, const auto& connection) { self.accept(connection); });
    conn_->invalidated = weakly(this, [](NWDServer& self) { self.becameInvalid(); });
    conn_->resume();
}

void NWDServer::invalidate() {
    target_->assertCurrent();
    if (std::exchange(invalid_, true)) return;
    if (conn_)
        conn_->invalidate();
    else
        becameInvalid();
}

std::optional<Endpoint> NWDServer::createEndpoint() const {
    if (!serviceName_.empty() || !conn_) return std::nullopt;
    return conn_->endpoint();
}

void NWDServer::accept(const std::shared_ptr<kondu::Connection>& connection) {
    const Client client = makeNewClient_(connection);
    if (!client) return connection->invalidate();
    clients_.push_back(client);
    client->addInvalidationHandler(weakly(this, [gone = client.get()](NWDServer& self) {
        std::erase_if(self.clients_, [gone](const Client& each) { return each.get() == gone; });
    }));
    client->start();
}

void NWDServer::becameInvalid() {
    invalid_ = true;
    conn_ = nullptr;
    makeNewClient_ = nullptr;
    runInvalidationHandlers();
}
