#pragma once

#include "platform/launch/NotifyName.h"
#include "platform/passes/PassLibrary.h"
#include "platform/passes/WalletStore.h"

// All passes of the device: the payment passes, then the received ones. For any queue; each call goes to the disk.
class WalletPassLibrary {
public:
    static std::shared_ptr<WalletPassLibrary> sharedInstance();
    WalletPassLibrary();

    Result<std::vector<WalletPass>> load() const;                          // a damaged file is logged and left out
    Result<WalletPass> passWithUniqueID(std::string_view uniqueID) const;  // POSIX 2: there is none
    Result<void> removePass(const WalletPass& pass) const;

    const NotifyName changes{walletPassesChangedName};  // in any program

private:
    const std::shared_ptr<PassLibrary> received_;
    const WalletStore store_;
};
