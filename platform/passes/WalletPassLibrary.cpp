/*
 * Joins two sources of passes, the store of payment passes and the library of received ones,
 * behind one set of calls. Loading and searching ask both, while removal goes to the one that the
 * pass's type names. Nothing is kept between calls.
 */
#include "platform/passes/WalletPassLibrary.h"

#include <algorithm>

#include "platform/passes/WalletLog.h"
#include "platform/queues/Program.h"
#include "platform/values/Files.h"

std::shared_ptr<WalletPassLibrary> WalletPassLibrary::sharedInstance() {
    return Program::current().shared<WalletPassLibrary>();
}

WalletPassLibrary::WalletPassLibrary() : received_(Program::current().shared<PassLibrary>()) {}

Result<std::vector<WalletPass>> WalletPassLibrary::load() const {
    Result<std::vector<WalletPass>> all = store_.passes();
    // Only damage is forgiven, so that a broken payment file does not hide the received passes.
    // Other errors of the store, and any error of the received passes below, end the load.
    if (!all && !isDamage(all.error())) return all;
    if (!all) wallet_log.error("The payment passes are left out: %{public}@", all.error());
    std::vector<WalletPass> found = std::move(all).valueOr({});
    std::ranges::move(TRY(received_->load()), std::back_inserter(found));
    return found;
}

Result<WalletPass> WalletPassLibrary::passWithUniqueID(std::string_view uniqueID) const {
    // The received passes are asked first; the payment passes are read only if that gives no pass.
    if (auto received = received_->pass(uniqueID)) return received;
    for (WalletPass& pass : TRY(store_.passes()))
        if (pass.uniqueID == uniqueID) return std::move(pass);
    return posixError(posix::noSuchFile, "there is no such pass");
}

Result<void> WalletPassLibrary::removePass(const WalletPass& pass) const {
    return pass.type() == WalletPass::Type::payment ? store_.removePass(pass.uniqueID)
                                                    : received_->removePass(pass.uniqueID);
}
