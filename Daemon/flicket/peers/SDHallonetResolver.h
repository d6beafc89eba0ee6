#pragma once

#include "platform/dnssd/ServiceDiscovery.h"
#include "platform/queues/Timer.h"

// Turns one DNS-SD service into a host, a port and a URL. Lives on the main queue; destroying it cancels it.
// What it has found may be stale minutes later: resolve anew before each connection.
class SDHallonetResolver {
public:
    enum class Timeout { none, limited };
    // `hallonetResolverDidChange`: once for each resolve(), never from inside it. May destroy the resolver.
    using Delegate = std::function<void(SDHallonetResolver&)>;

    static constexpr Duration timeLimit = 15s;

    // An empty path is taken from the service's TXT record.
    SDHallonetResolver(std::string name, std::string type, std::string domain, std::string path, Timeout timeout);

    void setDelegate(Delegate delegate) { delegate_ = std::move(delegate); }
    void resolve();  // nothing while it is resolving
    void cancel();

    int error() const { return error_; }  // 0, or a discoveryError::Code
    const std::string& url() const { return url_; }
    // The system need not know the host name: connect to these, in this order, and to the name only if there is none.
    const std::vector<NetworkAddress>& addresses() const { return addresses_; }

    const std::string name, type, domain;
    std::string path;
    std::string hostName;  // without the dot at its end
    std::uint16_t portNumber = 0;

private:
    unsigned chooseInterface() const;
    void handleReply(const Result<ResolvedService>& reply);
    void notifyClient(int code);

    const Timeout timeout_;
    Delegate delegate_;
    int error_ = 0;
    std::string url_;
    std::vector<NetworkAddress> addresses_;

    Subscription resolve_;
    Timer timer_;
    int codeWhenTimerFires_ = 0;
};

// An interface for the log: its name, or else its number.
std::string describeInterface(unsigned index);
