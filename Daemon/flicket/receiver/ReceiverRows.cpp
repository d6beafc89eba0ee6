/*
 * Ties the receiving operations to their workers by storing factories in the registry, so nothing
 * is created until an operation calls its factory, and each call makes a new object.
 */
#include "Daemon/flicket/receiver/ReceiverRows.h"

#include "Daemon/core/CoreRegistry.h"
#include "Daemon/flicket/receiver/SDFlicketConnection.h"
#include "Daemon/flicket/receiver/SDFlicketController.h"
#include "Daemon/flicket/receiver/SDFlicketInformation.h"
#include "Daemon/flicket/receiver/SDFlicketServer.h"
#include "Daemon/flicket/receiver/SDFlicketStatus.h"
#include "Daemon/metrics/FlicketMetrics.h"

namespace {

struct SDFlicketLogger final : LoggerWorker {
    void logActivityType(const std::optional<std::string>& activityType,
                         const std::optional<std::string>& sessionID) override {
        // The two arguments change places here: the worker interface has the activity type first,
        // the metrics function the session.
        logShareSheetActivityType(sessionID, activityType);
    }
};

}  // namespace

void addReceiverRows(CoreRegistry& registry) {
    OperationWorkers& workers = registry.workers;
    workers.listener = [] { return std::make_shared<SDFlicketServer>(); };
    workers.receiver = [](const Value& value) {
        // The value has to hold an IncomingConnection. With anything else the factory answers null
        // instead of a receiver without a connection.
        const auto incoming = value.object<IncomingConnection>();
        return incoming ? std::make_shared<SDFlicketConnection>(incoming->connection) : nullptr;
    };
    workers.controller = [] { return std::make_shared<SDFlicketController>(); };
    workers.information = [] { return std::make_shared<SDFlicketInformation>(); };
    workers.status = [] { return std::make_shared<SDFlicketStatus>(); };
    workers.logger = [] { return std::make_shared<SDFlicketLogger>(); };
}
