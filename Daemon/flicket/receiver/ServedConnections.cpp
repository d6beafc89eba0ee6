#include "Daemon/flicket/receiver/ServedConnections.h"

#include <mutex>

#include "platform/queues/Program.h"

namespace {

struct ConnectionRegistry {
    struct Served {
        std::shared_ptr<HttpServerConnection> serverConnection;
        std::weak_ptr<SDFlicketConnection> connection;
    };

    std::mutex mutex;
    std::map<const HttpServerConnection*, Served> served;
};

}  // namespace

void setFlicketConnection(const std::shared_ptr<HttpServerConnection>& serverConnection,
                          std::weak_ptr<SDFlicketConnection> connection) {
    const auto registry = Program::current().shared<ConnectionRegistry>();
    std::lock_guard lock(registry->mutex);
    registry->served[serverConnection.get()] = {serverConnection, std::move(connection)};
}

std::shared_ptr<SDFlicketConnection> getFlicketConnection(const HttpServerConnection& serverConnection) {
    const auto registry = Program::current().shared<ConnectionRegistry>();
    std::lock_guard lock(registry->mutex);
    const auto found = registry->served.find(&serverConnection);
    return found == registry->served.end() ? nullptr : found->second.connection.lock();
}

void removeFlicketConnection(const HttpServerConnection& serverConnection) {
    const auto registry = Program::current().find<ConnectionRegistry>();
    if (!registry) return;
    std::unique_lock lock(registry->mutex);
    const auto removed = registry->served.extract(&serverConnection);
    lock.unlock();
}
