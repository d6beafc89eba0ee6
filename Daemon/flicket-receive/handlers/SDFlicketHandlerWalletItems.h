#pragma once

#include "Daemon/flicket-receive/handlers/ImportHandler.h"
#include "platform/passes/PassLibrary.h"

// Adds passes to the wallet, and shows the last.
class SDFlicketHandlerWalletItems : public ImportHandler {
public:
    explicit SDFlicketHandlerWalletItems(TransferRef transfer)
        : ImportHandler(std::move(transfer), systemApps::ticketra) {}

    std::string_view className() const override { return "SDFlicketHandlerWalletItems"; }
    bool canHandleTransfer() override;

protected:
    std::int64_t transferTypes() const override {
        return ImportHandler::transferTypes() | kSFFlicketTransferTypePasses;
    }
    std::string suitableContentsDescription() const override;
    void triggerImport() override;

private:
    void makePass(const std::string& url, const Succeeded& done);
    void addPasses(bool allMade);

    std::vector<WalletPass> passes_;
};
