#pragma once

#include "Daemon/flicket-receive/handlers/ImportHandler.h"
#include "platform/libraries/PhotoLibrary.h"

// Adds photos and videos to the photo library, also while the device is locked, and shows the first. While a screen of
// the system covers the apps it offers Open instead.
class SDFlicketHandlerPhotos : public ImportHandler {
public:
    using ImportHandler::ImportHandler;

protected:
    std::string suitableContentsDescription() const override;
    void triggerImport() override;
    SFFlicketAction importAction() override;

private:
    void libraryReported(const Result<void>& changed, const std::vector<PhotoLibrary::Asset>& requests);
};
