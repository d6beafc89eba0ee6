#pragma once

#include "Daemon/flicket-receive/handlers/SDFlicketHandler.h"

// Keeps files of any type: in the Files app, or without that in the cloud drive. Other handlers offer its action
// beside their own, and it takes over from one that has failed.
class SDFlicketHandlerNimbrelDrive : public SDFlicketHandler {
public:
    explicit SDFlicketHandlerNimbrelDrive(TransferRef transfer)
        : SDFlicketHandler(std::move(transfer), {kSFFlicketActionNimbrelDrive, kSFFlicketTransferTypeGenericFiles}) {}

    bool canHandleTransfer() const;
    const SFFlicketAction& action();  // built at the first call

    bool useOpenWithText = true;

protected:
    std::string suitableContentsDescription() const override;
    std::string cancelActionTitleToAccompanyActions(const std::vector<SFFlicketAction>& actions) const override;
    void updatePossibleActions() override;

private:
    void openCompletedItemsWithFilesApp();
    void saveCompletedItemsToNimbrelDrive();

    std::optional<SFFlicketAction> action_;
};
