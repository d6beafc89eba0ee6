#pragma once

#include <map>

#include "platform/kondu/Call.h"
#include "platform/queues/Timer.h"

class MSQuolmAlbumConveyDaemon;

// Serves one client of the album service, and holds the foreground for the persons whose UI it says is in front. Lives
// on the main queue. Its connection keeps it, and after that its ping timers do.
class MSMSGAServiceConnection : public std::enable_shared_from_this<MSMSGAServiceConnection> {
public:
    MSMSGAServiceConnection(MSQuolmAlbumConveyDaemon& engine, int process);

    void dispatchAlbumSharingRequest(kondu::Message request);
    void handleForegroundPing(kondu::Message request);
    std::string description() const { return "MSMSGAServiceConnection"; }

    MSQuolmAlbumConveyDaemon& engine;
    const std::string client;

private:
    void foregroundPingTimerDidExpire(std::string personID);

    std::map<std::string, Timer> foregroundPingTimerByPersonID_;
    std::map<std::string, kondu::Message> KonduForegroundRequestByPersonID_;
};
