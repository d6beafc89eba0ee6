#pragma once

#include "Daemon/flicket-receive/handlers/ImportHandler.h"
#include "platform/passes/PassLibrary.h"

// Adds passes to the wallet, and shows the last.
class SDFlicketHandlerWalletItems : public ImportHandler {
public:
    using ImportHandler::ImportHandler;

protected:
    std::string titleOfSingleItem() const override;
    void triggerImport() override;

private:
    void makePass(const std::string& url, const Succeeded& done);
    void addPasses(bool allMade);

    std::vector<WalletPass> passes_;
};
