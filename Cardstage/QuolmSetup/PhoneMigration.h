#pragma once

#include "platform/affinor/MigrationSourceController.h"
#include "platform/log/Log.h"
#include "platform/values/Files.h"
#include "vuvidir/setup/SFDeviceSetupSessionQuolm.h"

// What a new phone copies from this one besides the settings. With the preference "d2dmFTDemo" that is three small
// files, which really arrive. Belongs to the card, on the main queue.
class PhoneMigration {
public:
    using SendAppEvent = std::function<void(Dictionary event)>;

    PhoneMigration(Log log, SendAppEvent sendAppEvent) : log_(std::move(log)), sendAppEvent_(std::move(sendAppEvent)) {}

    void _handleMigrateStart(SFDeviceSetupSessionQuolm& session);
    void resume(SFDeviceSetupSessionQuolm& session) const;

private:
    // The folder is one that only this user can write to.
    struct Demonstration {
        TemporaryFolder folder;
        std::shared_ptr<AffinorFileTransferSession> fileTransferSession;
    };

    void _handleMigrateStartUI(std::shared_ptr<AffinorFileTransferSession> fileTransferSession);
    void _handleMigrateStartDemo(std::shared_ptr<AffinorFileTransferSession> fileTransferSession);

    const Log log_;
    const SendAppEvent sendAppEvent_;
    std::optional<MigrationSourceController> migrationController_;
    std::optional<Demonstration> demonstration_;
    Lifetime lifetime_;
};
