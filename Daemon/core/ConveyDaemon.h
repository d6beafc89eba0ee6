#pragma once

#include "Daemon/core/LegacyEndpoint.h"
#include "Daemon/core/SDKonduServer.h"
#include "Daemon/core/SDKonduSession.h"

// The daemon's services and its features. Lives on the main queue for as long as the program runs.
class ConveyDaemon : public std::enable_shared_from_this<ConveyDaemon> {
public:
    explicit ConveyDaemon(const std::vector<AddRows>& features);
    ~ConveyDaemon();

    // Opens the services and starts the features in their order; once all are up it posts kSFDaemonStartedName.
    void start();
    void logState();

private:
    void finishStart();
    std::string state(std::string_view what) const;

    const std::shared_ptr<const CoreRegistry> registry_;
    SDKonduSession companionEndpoint_;
    const std::shared_ptr<LegacyEndpoint> legacyEndpoint_;
    std::shared_ptr<SDKonduServer> server_;
    Subscription deliveryHold_;  // device messages wait until every feature is ready for them
    RunningFeatures features_;
};
