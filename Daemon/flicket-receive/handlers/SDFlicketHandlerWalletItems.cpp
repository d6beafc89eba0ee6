#include "Daemon/flicket-receive/handlers/SDFlicketHandlerWalletItems.h"

#include "vuvidir/Logs.h"

std::string SDFlicketHandlerWalletItems::titleOfSingleItem() const { return transfer->metaData.itemsDescription(); }

void SDFlicketHandlerWalletItems::triggerImport() {
    if (!PassLibrary::canAddPasses()) {
        flicket_log.error("Wallet not available. Abort");
        return complete({.success = false});
    }
    forEachItem(std::bind_front(&SDFlicketHandlerWalletItems::makePass, this),
                std::bind_front(&SDFlicketHandlerWalletItems::addPasses, this));
}

void SDFlicketHandlerWalletItems::makePass(const std::string& url, const Succeeded& done) {
    readItem(url, WalletPass::sizeMax, [this, done](const Result<Bytes>& data) {
        Result<WalletPass> pass = data ? WalletPass::fromData(*data) : data.error();
        if (!data)
            flicket_log.error("Wallet pass add failed %@", data.error());
        else if (!pass)
            flicket_log.error("WalletPass initWithData failed %@", pass.error());
        else
            passes_.push_back(std::move(*pass));
        if (!pass) noteWhyNotImported(pass.error());
        done(static_cast<bool>(pass));
    });
}

void SDFlicketHandlerWalletItems::addPasses(bool allMade) {
    if (passes_.empty()) return complete({.success = false});
    const auto added = onMainQueue([this, allMade, link = passes_.back().url()](PassLibrary::AddStatus status) {
        if (status == PassLibrary::AddStatus::added) return showAndComplete(link, allMade);
        flicket_log.error("Wallet pass add failed with status: %d", status);
        for (SFFlicketReceivedItem& item : transfer->receivedItems) item.isImported = false;
        complete({.success = false});
    });
    Program::current().shared<PassLibrary>()->addPasses(std::exchange(passes_, {}), added);
}
