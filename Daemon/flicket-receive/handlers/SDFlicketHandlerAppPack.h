#pragma once

#include "Daemon/flicket-receive/handlers/SDFlicketHandler.h"

// Installs app packs as a developer's apps, on a device that is prepared for that.
class SDFlicketHandlerAppPack : public SDFlicketHandler {
public:
    using SDFlicketHandler::SDFlicketHandler;

    std::string_view className() const override { return "SDFlicketHandlerAppPack"; }
    bool canHandleTransfer() override;

protected:
    std::int64_t transferTypes() const override {
        return SDFlicketHandler::transferTypes() | kSFFlicketTransferTypeAppPacks;
    }
    std::string suitableContentsDescription() const override;
    std::string singleItemActionTitle() const override;
    void updatePossibleActions() override;

private:
    void install();
};
