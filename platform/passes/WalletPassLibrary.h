#pragma once

#include "platform/launch/NotifyName.h"
#include "platform/passes/PassLibrary.h"
#include "platform/passes/WalletStore.h"

// After which a screen asks again for what could not be read.
inline constexpr Duration pauseAfterFailedReading = 10s;

// All passes of the device: the payment passes, then the received ones. For any queue; each call goes to the disk, and
// what cannot be read is logged and left out.
class WalletPassLibrary {
public:
    static std::shared_ptr<WalletPassLibrary> sharedInstance();
    WalletPassLibrary();

    std::vector<WalletPass> passes() const;
    Result<std::vector<WalletPass>> load() const;  // the same, but fails if more than a damaged file would be left out
    std::vector<WalletPass> passesOfType(WalletPass::Type type) const;
    Result<WalletPass> passWithUniqueID(std::string_view uniqueID) const;  // POSIX 2: there is none
    Result<void> removePass(const WalletPass& pass) const;

    const NotifyName changes{walletPassesChangedName};  // in any program

private:
    const std::shared_ptr<PassLibrary> received_;
    const WalletStore store_;
};
