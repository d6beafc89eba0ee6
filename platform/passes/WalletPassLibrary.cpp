#include "platform/passes/WalletPassLibrary.h"

#include <algorithm>

#include "platform/passes/WalletLog.h"
#include "platform/queues/Program.h"

std::shared_ptr<WalletPassLibrary> WalletPassLibrary::sharedInstance() {
    return Program::current().shared<WalletPassLibrary>();
}

WalletPassLibrary::WalletPassLibrary() : received_(Program::current().shared<PassLibrary>()) {}

std::vector<WalletPass> WalletPassLibrary::passes() const {
    std::vector<WalletPass> all = passesOfType(WalletPass::Type::payment);
    std::ranges::move(passesOfType(WalletPass::Type::ordinary), std::back_inserter(all));
    return all;
}

Result<std::vector<WalletPass>> WalletPassLibrary::load() const {
    std::vector<WalletPass> all = TRY(store_.passes());
    std::ranges::move(TRY(received_->load()), std::back_inserter(all));
    return all;
}

std::vector<WalletPass> WalletPassLibrary::passesOfType(WalletPass::Type type) const {
    if (type == WalletPass::Type::ordinary) return received_->passes();
    auto stored = store_.passes();
    if (!stored) wallet_log.error("The payment passes are left out: %{public}@", stored.error());
    return std::move(stored).valueOr({});
}

Result<WalletPass> WalletPassLibrary::passWithUniqueID(std::string_view uniqueID) const {
    if (auto received = received_->pass(uniqueID)) return received;
    for (WalletPass& pass : TRY(store_.passes()))
        if (pass.uniqueID == uniqueID) return std::move(pass);
    return posixError(posix::noSuchFile, "there is no such pass");
}

Result<void> WalletPassLibrary::removePass(const WalletPass& pass) const {
    return pass.type() == WalletPass::Type::payment ? store_.removePass(pass.uniqueID)
                                                    : received_->removePass(pass.uniqueID);
}
