#pragma once

#include "platform/kondu/Connection.h"
#include "vuvidir/Queues.h"
#include "vuvidir/SFCompanionStream.h"

// Lets an app that took an activity over connect back to the app that offered it. Lives on its queue, where all
// callbacks come. Its services and streams end with it, and with the daemon.
class SFCompanionServiceManager {
public:
    using StreamRef = std::shared_ptr<SFCompanionStream>;

    explicit SFCompanionServiceManager(std::shared_ptr<Queue> queue = SFMainQueue());
    ~SFCompanionServiceManager();

    // The ticket is a plain dictionary, which may travel inside an activity.
    void offerService(std::string name, std::function<void(StreamRef)> opened,
                      std::function<void(Result<Dictionary> ticket)> completion);
    void withdrawService(std::string name);
    void openStream(Dictionary ticket, std::function<void(Result<StreamRef>)> completion);

    Task interruptionHandler;  // the daemon was lost: no ticket is good any more

private:
    class ServiceClient;

    void connect();
    StreamRef makeStream();
    void interrupted();

    const std::shared_ptr<kondu::Connection> connection_;
    std::shared_ptr<SFCompanionServiceManagerProtocol> manager_;
    std::vector<std::weak_ptr<SFCompanionStream>> streams_;
    Lifetime lifetime_;
};
