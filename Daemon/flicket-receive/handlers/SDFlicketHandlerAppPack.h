#pragma once

#include "Daemon/flicket-receive/AnnouncedItems.h"
#include "Daemon/flicket-receive/handlers/SDFlicketHandler.h"

// Installs app packs as a developer's apps, on a device that is prepared for that.
class SDFlicketHandlerAppPack : public SDFlicketHandler {
public:
    using SDFlicketHandler::SDFlicketHandler;

    static bool canHandleTransfer(const AnnouncedItems& items);

protected:
    void updatePossibleActions() override;

private:
    void install();
};
