#pragma once

#include <atomic>
#include <map>

#include "platform/dnssd/ServiceDiscovery.h"
#include "platform/queues/Queue.h"

struct AvahiPoll;
struct AvahiServer;
struct AvahiThreadedPoll;

// Avahi's server and the thread of its loop, owned by the operations that run on it. Avahi is called, and what its
// callbacks touch is touched, only between lock() and unlock(); the callbacks hold the lock already.
class AvahiResponder : public std::enable_shared_from_this<AvahiResponder> {
public:
    AvahiResponder() = default;
    AvahiResponder(const AvahiResponder&) = delete;
    ~AvahiResponder();

    Result<void> start();
    void stop();             // withdraws all services, and frees the server with everything that was made on it
    void fail(Error error);  // stops it, and whatever ran on it hears of that

    // Who hears of its end, by operation. On Avahi's queue.
    std::map<const void*, std::function<void(const Error&)>> operations;

    void lock();
    void unlock();

    // With the lock held.
    AvahiServer* server() const { return server_; }  // nullptr once stopped
    const AvahiPoll* poll() const;
    Error lastError() const;

private:
    AvahiThreadedPoll* loop_ = nullptr;
    std::atomic<int> waitingForLock_ = 0;
    std::shared_ptr<const AvahiPoll> screenedLoop_;
    AvahiServer* server_ = nullptr;
};

// Avahi holds its lock for long where a thousand services are announced. So operations begin and end on this queue,
// which may wait for it, and their callers do not.
std::shared_ptr<Queue> avahiQueue();

Error errorFromAvahi(int code);
int avahiInterface(unsigned interface);
Result<void> checkNames(const ServiceInstance& service);  // whether records can hold them; the name may be empty
