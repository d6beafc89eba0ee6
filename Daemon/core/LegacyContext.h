#pragma once

#include <functional>

#include "platform/kondu/Peer.h"
#include "platform/values/Error.h"

// The other end of a connection to the legacy endpoint.
struct LegacyPeer {
    kondu::Peer identity;
    std::function<void(Dictionary message)> send;
};

// The one object that such a connection has created. Lives on the main queue; owned by the endpoint.
struct LegacyContext {
    virtual ~LegacyContext() = default;

    virtual void handle(std::string_view function, const Dictionary& message) = 0;
    virtual void reportError(posix::Code code) = 0;
    virtual void invalidate() = 0;
};
