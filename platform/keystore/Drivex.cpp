#include "platform/keystore/Drivex.h"

#include <algorithm>

#include "platform/queues/Program.h"

namespace drivex {

Status Call::reply(ByteView bytes) {
    if (bytes.size() > output.size()) return status::noSpace;
    std::ranges::copy(bytes, output.begin());
    outputSize = bytes.size();
    return status::success;
}

Status Call::replyScalar(std::uint64_t scalar) {
    if (scalarOutput) *scalarOutput = scalar;
    return status::success;
}

std::string resourcePath(std::string_view name) { return "Service:/Resources/" + std::string(name); }

std::shared_ptr<Registry> Registry::current() { return Program::current().shared<Registry>(); }

void Registry::add(std::string path, std::string_view className, std::shared_ptr<Service> service) {
    std::vector<std::function<void()>> handlers;
    {
        const std::lock_guard lock(mutex_);
        nodes_.push_back({std::move(path), std::string(className), std::move(service)});
        for (const auto& [number, matcher] : matchers_) {
            if (matcher.className == className) handlers.push_back(matcher.handler);
        }
    }
    for (const auto& handler : handlers) handler();
}

std::shared_ptr<Service> Registry::serviceAtPath(std::string_view path) const {
    const std::lock_guard lock(mutex_);
    const auto node = std::ranges::find(nodes_, path, &Node::path);
    return node == nodes_.end() ? nullptr : node->service;
}

Services Registry::servicesOfClass(std::string_view className) const {
    const std::lock_guard lock(mutex_);
    Services services;
    for (const Node& node : nodes_) {
        if (node.className == className) services.push_back(node.service);
    }
    return services;
}

Subscription Registry::notifyOnMatch(std::string_view className, std::function<void()> handler) {
    const std::lock_guard lock(mutex_);
    const std::uint32_t number = ++lastNumber_;
    matchers_[number] = {std::string(className), std::move(handler)};
    return Subscription(weakly(this, [number](Registry& registry) {
        const std::lock_guard lock(registry.mutex_);
        registry.matchers_.erase(number);
    }));
}

Status Registry::open(const std::shared_ptr<Service>& service, std::uint32_t connectionType, Connection& connection) {
    if (const Status failure = service->open(connectionType)) return failure;
    const std::lock_guard lock(mutex_);
    connection = ++lastNumber_;
    connections_[connection] = service;
    return status::success;
}

void Registry::close(Connection connection) {
    std::unique_lock lock(mutex_);
    const auto closed = connections_.extract(connection);
    lock.unlock();
    if (closed) closed.mapped()->close();
}

Status Registry::call(Connection connection, Call& call) const {
    const auto service = serviceOf(connection);
    return service ? service->call(call) : status::notOpen;
}

Status Registry::setNotificationPort(Connection connection, std::uint32_t type, Port port,
                                     std::uint64_t reference) const {
    const auto service = serviceOf(connection);
    return service ? service->setNotificationPort(type, port, reference) : status::notOpen;
}

std::shared_ptr<Service> Registry::serviceOf(Connection connection) const {
    const std::lock_guard lock(mutex_);
    const auto open = connections_.find(connection);
    return open == connections_.end() ? nullptr : open->second;
}

}  // namespace drivex
