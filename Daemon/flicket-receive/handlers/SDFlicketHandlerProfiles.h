#pragma once

#include "Daemon/flicket-receive/handlers/ImportHandler.h"

// Queues configuration profiles for the user's acceptance. Nothing is opened.
class SDFlicketHandlerProfiles : public ImportHandler {
public:
    explicit SDFlicketHandlerProfiles(TransferRef transfer)
        : ImportHandler(std::move(transfer), systemApps::settings) {}

    std::string_view className() const override { return "SDFlicketHandlerProfiles"; }
    bool canHandleTransfer() override;

protected:
    std::int64_t transferTypes() const override {
        return ImportHandler::transferTypes() | kSFFlicketTransferTypeProfiles;
    }
    std::string suitableContentsDescription() const override { return countingAlertMessage("PROFILE"); }
    void triggerImport() override;

private:
    void queueFile(const std::string& url, const Succeeded& done);
};
