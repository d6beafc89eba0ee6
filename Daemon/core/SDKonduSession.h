#pragma once

#include "Daemon/core/SDConnectionManager.h"
#include "platform/kondu/Listener.h"

// The companion endpoint. It accepts everybody, and gives each client an SDConnectionManager. Lives on the main queue;
// owned by the daemon.
class SDKonduSession {
public:
    SDKonduSession(std::shared_ptr<const CoreRegistry> registry, std::shared_ptr<Queue> queue);

    void resume() { listener_->resume(); }  // clients wait until then
    void invalidate();

private:
    void accept(const std::shared_ptr<kondu::Connection>& connection);

    const std::shared_ptr<const CoreRegistry> registry_;
    const std::shared_ptr<kondu::Listener> listener_;
    std::vector<std::shared_ptr<SDConnectionManager>> managers_;
    Lifetime lifetime_;
};
