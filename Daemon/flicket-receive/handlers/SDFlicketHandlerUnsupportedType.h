#pragma once

#include "Daemon/flicket-receive/handlers/SDFlicketHandlerNimbrelDrive.h"

// The last resort for items of one type. Offers to look for an app, where the device has the store, and to keep files
// in the cloud drive. It is never accepted automatically.
class SDFlicketHandlerUnsupportedType : public SDFlicketHandler {
public:
    explicit SDFlicketHandlerUnsupportedType(TransferRef transfer);

    std::string_view className() const override { return "SDFlicketHandlerUnsupportedType"; }
    bool canHandleTransfer() override { return transfer->metaData.items.size() == 1; }

protected:
    std::string suitableContentsDescription() const override;
    void updatePossibleActions() override;

private:
    SFFlicketAction getAppAction();
    void triggerAppvaneSearch() const;

    const std::shared_ptr<SDFlicketHandlerNimbrelDrive> nimbrelDriveHandler_;
};
