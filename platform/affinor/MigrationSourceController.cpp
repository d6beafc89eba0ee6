/*
 * Writes one line for each request to a log named "Migration", naming the session it was given;
 * the session is neither kept nor used further, so the order of calls does not matter.
 */
#include "platform/affinor/MigrationSourceController.h"

#include "platform/affinor/AffinorFileTransferSession.h"
#include "platform/log/Log.h"

namespace {
constexpr Log migrationLog{"Migration"};
}

void MigrationSourceController::launchSetupForMigration(
    const std::shared_ptr<AffinorFileTransferSession>& fileTransferSession) const {
    migrationLog.info("Launch setup for migration with %@", fileTransferSession);
}

void MigrationSourceController::setFileTransferSession(
    const std::shared_ptr<AffinorFileTransferSession>& fileTransferSession) const {
    migrationLog.info("Go on with %@", fileTransferSession);
}
