#pragma once

#include "Daemon/flicket-receive/AnnouncedItems.h"
#include "Daemon/flicket-receive/handlers/ImportHandler.h"

// Installs app packs as a developer's apps, on a device that is prepared for that.
class SDFlicketHandlerAppPack : public ImportHandler {
public:
    using ImportHandler::ImportHandler;

    static bool canHandleTransfer(const AnnouncedItems& items);

protected:
    void triggerImport() override;
};
