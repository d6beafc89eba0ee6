#pragma once

#include "platform/kondu/Connection.h"

// A connection to another program's endpoint, with an exported object. Lives on its queue, where handlers and calls
// come too. Set it up, then activate it; after invalidate() or its destruction it is silent.
class BrambleKonduAgent {
public:
    BrambleKonduAgent(std::shared_ptr<Queue> queue, std::string label, Endpoint listenerEndpoint);
    ~BrambleKonduAgent() { invalidate(); }

    template <class Interface>
    void setExportedObject(std::type_identity_t<std::shared_ptr<Interface>> object) {
        connection_->exportObject<Interface>(std::move(object));
    }
    template <class Interface>
    std::shared_ptr<Interface> remoteObjectProxy() {
        return connection_->remote<Interface>();
    }

    void activateWithCompletion(std::function<void(const Error&)> completion);  // which comes later
    void invalidate();

    Task interruptionHandler, invalidationHandler;

private:
    const std::string label_;
    const std::shared_ptr<kondu::Connection> connection_;
    Lifetime lifetime_;
};
