#include "keystore-client/Connection.h"

#include "platform/queues/Program.h"
#include "platform/queues/Semaphore.h"

using drivex::Connection;
using drivex::Registry;

namespace {

constexpr Duration serviceWaitMax = 30s;
constexpr std::uint32_t connectionType = 0, notificationPortType = 0;

// The cached connections of a program. They are read and written on its queue only.
struct Client {
    const std::shared_ptr<Queue> queue = Program::current().makeQueue("vkx-client-queue");
    Connection real = 0, test = 0;
};

// Keeps the first that opens.
void service_matching_callback(Registry& registry, Connection& slot, const drivex::Services& matches) {
    for (const auto& service : matches) {
        if (!slot) registry.open(service, connectionType, slot);
    }
}

void waitForService(Registry& registry, Connection& slot, std::string_view className) {
    const Semaphore matched;
    const Subscription notification = registry.notifyOnMatch(className, [matched] { matched.signal(); });
    service_matching_callback(registry, slot, registry.servicesOfClass(className));
    if (!slot && matched.wait(serviceWaitMax)) {
        service_matching_callback(registry, slot, registry.servicesOfClass(className));
    }
}

Connection _copy_vkx_client_connection(std::string_view registryPath, std::string_view className) {
    const auto registry = Registry::current();
    Connection slot = 0;
    if (const auto service = registry->serviceAtPath(registryPath)) registry->open(service, connectionType, slot);
    if (!slot) waitForService(*registry, slot, className);
    if (!slot) return 0;

    drivex::Call check{.selector = static_cast<std::uint32_t>(vkx::Selector::checkAlive)};
    if (registry->call(slot, check) == vkx::status::success) return slot;
    registry->close(slot);
    return 0;
}

Connection cachedConnection(Connection Client::*cache, std::string_view name) {
    const auto client = Program::current().shared<Client>();
    Connection connection = 0;
    client->queue->sync([&] {
        Connection& cached = *client.*cache;
        if (!cached) cached = _copy_vkx_client_connection(drivex::resourcePath(name), name);
        connection = cached;
    });
    if (!connection) keystore_log.error("failed to open connection to %{public}s\n", name);
    return connection;
}

}  // namespace

Connection get_vkx_client_connection() { return cachedConnection(&Client::real, vkx::serviceName); }

Connection get_vkxtest_client_connection() { return cachedConnection(&Client::test, vkx::testServiceName); }

Connection copy_vkx_client_connection() {
    return _copy_vkx_client_connection(drivex::resourcePath(vkx::serviceName), vkx::serviceName);
}

Connection copy_vkx_client_connection_name(std::string_view registryPath, std::string_view className) {
    return _copy_vkx_client_connection(registryPath, className);
}

vkx::Status vkx_register_for_notifications(drivex::Port port, std::uint64_t reference) {
    const Connection connection = get_vkx_client_connection();
    if (!connection) return vkx::status::failed;
    return Registry::current()->setNotificationPort(connection, notificationPortType, port, reference);
}
