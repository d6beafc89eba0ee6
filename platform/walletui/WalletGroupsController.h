#pragma once

#include "platform/passes/WalletPassLibrary.h"

// The passes in the order of the card list, as they were when they were last read: the payment passes, then the others
// by name. If they cannot be read, the last ones stay and the library counts as changed. Belongs to the main queue.
class WalletGroupsController {
public:
    void loadGroupsSynchronously();
    bool libraryHasChanged() const { return loadedAtPosts_ != library_->changes.posts(); }

    const std::shared_ptr<const std::vector<WalletPass>>& passes() const { return passes_; }
    const WalletPass* passWithUniqueID(std::string_view uniqueID) const;
    const WalletPass* firstPassOfKind(WalletPass::Kind kind) const;

private:
    const std::shared_ptr<WalletPassLibrary> library_ = WalletPassLibrary::sharedInstance();
    std::shared_ptr<const std::vector<WalletPass>> passes_ = std::make_shared<std::vector<WalletPass>>();
    std::optional<std::uint64_t> loadedAtPosts_;
};
