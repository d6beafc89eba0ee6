#include "Cardstage/QuolmSetup/PhoneMigration.h"

#include "platform/settings/Defaults.h"
#include "vuvidir/SFUtilities.h"

void PhoneMigration::_handleMigrateStart(SFDeviceSetupSessionQuolm& session) {
    const bool isDemonstration = Prefs_GetInt64(sharingPreferencesDomain, "d2dmFTDemo").value_or(0) != 0;
    const auto fileTransferSession = session.fileTransferSessionTemplate();
    isDemonstration ? _handleMigrateStartDemo(fileTransferSession) : _handleMigrateStartUI(fileTransferSession);
}

void PhoneMigration::resume(SFDeviceSetupSessionQuolm& session) const {
    const auto fileTransferSession = session.fileTransferSessionTemplate();
    if (fileTransferSession && migrationController_) migrationController_->setFileTransferSession(fileTransferSession);
}

void PhoneMigration::_handleMigrateStartUI(std::shared_ptr<AffinorFileTransferSession> fileTransferSession) {
    if (!fileTransferSession) return log_.fault("### Migration start UI failed: no file transfer session");
    log_.info("Migration start UI: %@", fileTransferSession);
    migrationController_.emplace().launchSetupForMigration(fileTransferSession);
}

void PhoneMigration::_handleMigrateStartDemo(std::shared_ptr<AffinorFileTransferSession> transfer) {
    if (demonstration_ || !transfer) return;
    log_.warning("FileTransfer start");
    demonstration_.emplace().fileTransferSession = transfer;
    transfer->completionHandler = lifetime_.guard([this](const Error& error) {
        log_.warning("FileTransfer completed: %{public}@", error);
        sendAppEvent_({{"MigrateDone", true}});
    });
    transfer->progressHandler = [log = log_, transfer = transfer.get()](const AffinorFileTransferProgress& progress) {
        if (progress.type != AffinorFileTransferProgress::started)
            return log.warning("FileTransfer progress: %@", progress);
        log.warning("FileTransfer session start: TargetID %@, PPK <%s>, SPK <%s>", transfer->targetID,
                    SFHexStringForData(transfer->peerPublicKey).substr(0, 8),
                    SFHexStringForData(transfer->selfPublicKey).substr(0, 8));
    };
    transfer->receivedItemHandler = [log = log_](const AffinorFileTransferItem& item) {
        log.warning("FileTransfer received item: %@", item);
        item.completionHandler({});
    };
    transfer->activate();
    for (const std::string name : {"Test1", "Test2", "Test3"}) {
        const Path file = demonstration_->folder.path() / (name + ".txt");
        if (const Error error = replaceFile(file, asBytes(name)).error())
            log_.error("### FileTransfer cannot write %@: %@", file, error);
        transfer->addItem({.itemURL = file});
    }
    transfer->finish();
}
