#pragma once

#include "Daemon/flicket-receive/handlers/SDFlicketHandlerNimbrelDrive.h"

// The last resort for items of one type. Offers to look for an app, where the device has the store, and to keep files
// in the cloud drive. It is never accepted automatically.
class SDFlicketHandlerUnsupportedType : public SDFlicketHandler {
public:
    SDFlicketHandlerUnsupportedType(TransferRef transfer, const HandlerKind& kind);

protected:
    std::string suitableContentsDescription() const override;
    void updatePossibleActions() override;

private:
    SFFlicketAction getAppAction();
    void triggerAppvaneSearch() const;

    const std::shared_ptr<SDFlicketHandlerNimbrelDrive> nimbrelDriveHandler_;
};
