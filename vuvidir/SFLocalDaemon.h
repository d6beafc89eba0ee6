#pragma once

#include "platform/kondu/Call.h"

// conveyd's services, which it publishes in its own Program: there the library's classes use them in place of a
// connection. For any queue. A client lasts until the last reference to what it was answered is gone.
struct SFLocalDaemon {
    using Send = std::function<void(Dictionary message)>;

    virtual ~SFLocalDaemon() = default;

    virtual std::shared_ptr<kondu::Target> attachToClientService() = 0;  // replies come on any queue
    virtual Send attachToLegacyEndpoint(Send toClient) = 0;              // `toClient` is called on the main queue
};
