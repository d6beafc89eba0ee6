#pragma once

#include "platform/dnssd/ServiceDiscovery.h"
#include "platform/queues/Timer.h"

class SDStatusMonitor;

// Why the device could not be published last time, until it is. Shared by the program, for the main queue.
struct PublicationFailure {
    Error error;
};

// Publishes the receiving server over DNS-SD under the device's beaming identifier, until it is destroyed.
// Lives on the main queue; owned by the server.
class SDFlicketPublisher {
public:
    // `propertiesDidChange` comes after each update of the TXT record, never from inside a call.
    SDFlicketPublisher(std::uint16_t port, Task propertiesDidChange);
    ~SDFlicketPublisher() { stop(); }

    void start(Duration delay);
    void stop();

private:
    void publish();
    Result<unsigned> interface() const;
    void publishCallBack(const Error& error);
    TxtRecord txtRecord() const;
    void updateTXTRecordAndNotify();

    const std::shared_ptr<Queue> queue_;
    const std::shared_ptr<SDStatusMonitor> monitor_;
    const std::uint16_t port_;
    const Task propertiesDidChange_;
    const std::shared_ptr<PublicationFailure> failure_;
    std::string name_;
    std::unique_ptr<Publication> service_;
    int retryCount_ = 0;
    Timer restartTimer_;
    std::vector<Subscription> observers_;
    Lifetime lifetime_;
};
