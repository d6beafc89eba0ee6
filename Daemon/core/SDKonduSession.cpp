#include "Daemon/core/SDKonduSession.h"

SDKonduSession::SDKonduSession(std::shared_ptr<const CoreRegistry> registry, std::shared_ptr<Queue> queue)
    : registry_(std::move(registry)),
      listener_(kondu::Listener::named(std::string(kSFCompanionServiceName), std::move(queue))) {
    listener_->accepted = lifetime_.guard([this](const auto& connection) { accept(connection); });
}

void SDKonduSession::invalidate() {
    listener_->invalidate();
    for (const auto& manager : std::exchange(managers_, {})) manager->cleanUpConnections();
}

void SDKonduSession::accept(const std::shared_ptr<kondu::Connection>& connection) {
    const auto manager = std::make_shared<SDConnectionManager>(registry_, connection->peer());
    managers_.push_back(manager);
    connection->exportObject<SFCompanionProtocol>(manager);
    connection->invalidated = lifetime_.guard([this, manager] {
        std::erase(managers_, manager);
        manager->cleanUpConnections();
    });
    connection->resume();
}
