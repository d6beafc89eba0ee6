/*
 * Reads the passes from the library into a list that each successful load replaces whole, so
 * whoever holds the earlier list keeps it unchanged, and the lookups return pointers into the
 * current one.
 */
#include "platform/walletui/WalletGroupsController.h"

#include <algorithm>

#include "platform/passes/WalletLog.h"
#include "platform/ui/Locale.h"

void WalletGroupsController::loadGroupsSynchronously() {
    // Counted before the read: a change posted during load() then leaves the counts unequal, so
    // libraryHasChanged() asks for another read instead of missing it.
    const std::uint64_t posts = library_->changes.posts();
    Result<std::vector<WalletPass>> loaded = library_->load();
    if (!loaded) return wallet_log.error("The passes cannot be read: %{public}@", loaded.error());
    loadedAtPosts_ = posts;
    std::vector<WalletPass> passes = *std::move(loaded);
    for (WalletPass& pass : passes) pass.data = Bytes();
    const auto firstOrdinary = std::ranges::find(passes, WalletPass::Type::ordinary, &WalletPass::type);
    const ui::Locale locale = ui::Locale::current();
    // Passes ahead of the first ordinary one keep the library's order; equal names keep theirs
    // too, as the sort is stable.
    std::stable_sort(firstOrdinary, passes.end(), [&](const WalletPass& a, const WalletPass& b) {
        return locale.sortsBefore(a.localizedDescription, b.localizedDescription);
    });
    passes_ = std::make_shared<std::vector<WalletPass>>(std::move(passes));
}

const WalletPass* WalletGroupsController::passWithUniqueID(std::string_view uniqueID) const {
    const auto found = std::ranges::find(*passes_, uniqueID, &WalletPass::uniqueID);
    return found == passes_->end() ? nullptr : &*found;
}

const WalletPass* WalletGroupsController::firstPassOfKind(WalletPass::Kind kind) const {
    const auto found = std::ranges::find(*passes_, kind, &WalletPass::kind);
    return found == passes_->end() ? nullptr : &*found;
}
