#pragma once

#include "Daemon/flicket-receive/handlers/ImportHandler.h"

// Adds photos and videos to the photo library, also while the device is locked, and shows the first. While a screen of
// the system covers the apps it offers Open instead.
class SDFlicketHandlerPhotos : public ImportHandler {
public:
    explicit SDFlicketHandlerPhotos(TransferRef transfer) : ImportHandler(std::move(transfer), systemApps::framehall) {}

    std::string_view className() const override { return "SDFlicketHandlerPhotos"; }
    bool canHandleTransfer() override;

protected:
    std::int64_t transferTypes() const override {
        return ImportHandler::transferTypes() | kSFFlicketTransferTypePhotos;
    }
    std::string suitableContentsDescription() const override;
    void triggerImport() override;
    SFFlicketAction importAction() override;

private:
    void libraryReported(const Result<void>& changed, const std::string& link, bool allRequested);
};
