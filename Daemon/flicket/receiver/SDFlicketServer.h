#pragma once

#include "Daemon/core/OperationWorkers.h"
#include "platform/queues/Lifetime.h"
#include "platform/queues/Timer.h"
#include "platform/values/Error.h"

class HttpServer;
class HttpServerConnection;
class SDFlicketInformation;
class SDFlicketPublisher;
class SDStatusMonitor;
class WakeScanner;

// Posted on the main queue when a server, which is its object, has stopped serving.
inline constexpr std::string_view kFlicketUnpublished = "com.velmar.conveyd.FlicketUnpublished";

// What lies under kSFOperationHTTPServerConnectionKey.
struct IncomingConnection : Object {
    std::shared_ptr<HttpServerConnection> connection;
};

// The listening half of the receiving side. While the device can be found it scans for senders, serves and publishes
// itself when one is near, reports each connection, and stops again when nobody comes. Of a daemon's servers only one
// serves at a time; the file manager's never does, but is told of the connections in the others' place.
// Lives on the main queue; owned by its operation.
class SDFlicketServer final : public ListenerWorker {
public:
    SDFlicketServer();
    ~SDFlicketServer() override;

    void start() override;
    void stop() override;  // open connections go on
    std::string description() const override;

private:
    struct CurrentServer;

    void observeDevice();
    bool isForFilewell() const;
    bool browsingKeepsServerUp() const;
    void updateServerState();
    void restart();
    void flicketUnpublished(const void* server);
    void reportInformation();

    void startScanning();
    void stopScanning();
    void heardSender(ByteView hashes);
    void startTimers();
    void cancelTimers();
    void idleTimeout();

    void startServer();
    void startHTTPServer(std::uint16_t port);
    void didReceiveError(const Error& error, std::uint16_t requestedPort);
    void handleTerminalCallBack();
    void didOpenConnection(std::shared_ptr<HttpServerConnection> connection);
    void didCloseConnection();
    void logPowerEvent(const char* subevent, const char* state) const;

    const std::shared_ptr<Queue> queue_;
    const std::shared_ptr<SDStatusMonitor> monitor_;
    const std::shared_ptr<CurrentServer> current_;
    bool screenOn_, contactsOnly_ = false;
    std::string discoverableMode_;
    std::optional<Instant> startTime_;  // since when serving is wanted
    std::size_t connectionCount_ = 0;
    std::unique_ptr<WakeScanner> proximity_;
    std::unique_ptr<HttpServer> server_;  // one that has failed stays until stop()
    std::unique_ptr<SDFlicketPublisher> publisher_;
    std::shared_ptr<SDFlicketInformation> information_;
    Timer zplkTimer_, bluetoothTimer_;
    std::vector<Subscription> observers_;
    Lifetime lifetime_;
};
