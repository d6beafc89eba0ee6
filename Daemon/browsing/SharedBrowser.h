#pragma once

#include <memory>

#include "platform/queues/Program.h"

// A source of nodes that all clients share: there is one in the program, and it runs from the first start() to the
// matching last stop(). A stop too many does nothing. Lives on the main queue. `Browser` has firstClientStarted() and
// lastClientStopped().
template <class Browser>
class SharedBrowser : public std::enable_shared_from_this<Browser> {
public:
    static std::shared_ptr<Browser> sharedBrowser() { return Program::current().shared<Browser>(); }

    void start() {
        queue_->assertCurrent();
        if (++clientCount_ == 1) static_cast<Browser*>(this)->firstClientStarted();
    }

    void stop() {
        queue_->assertCurrent();
        if (clientCount_ > 0 && --clientCount_ == 0) static_cast<Browser*>(this)->lastClientStopped();
    }

protected:
    bool hasClients() const { return clientCount_ > 0; }

    const std::shared_ptr<Queue> queue_ = Program::current().mainQueue;

private:
    int clientCount_ = 0;
};
