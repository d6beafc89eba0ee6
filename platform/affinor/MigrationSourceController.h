#pragma once

#include <memory>

class AffinorFileTransferSession;

// Stands for the part of a phone's setup that copies the whole phone to a new one. There is nothing to copy here, so it
// only notes in the log what it is asked to do, and sends nothing.
class MigrationSourceController {
public:
    void launchSetupForMigration(const std::shared_ptr<AffinorFileTransferSession>& fileTransferSession) const;
    void setFileTransferSession(const std::shared_ptr<AffinorFileTransferSession>& fileTransferSession) const;
};
