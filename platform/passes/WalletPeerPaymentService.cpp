/*
 * Finds the peer-payment account among the stored passes and posts a notification when its pass or
 * balance changes. Changes to passes and to transactions both lead to a fresh look at the store,
 * whose outcome is compared with the last known one. So a change that leaves the account as it was
 * posts nothing.
 */
#include "platform/passes/WalletPeerPaymentService.h"

#include "platform/launch/NotifyName.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/passes/PassLibrary.h"
#include "platform/passes/WalletStore.h"
#include "platform/queues/Program.h"

namespace {

using PeerAccount = std::optional<WalletPeerPaymentAccount>;

// The first peer pass whose balance is a number makes the account. Having none is a success
// without a value, while a store that cannot be read is an error.
Result<PeerAccount> storedPeerAccount() {
    for (const WalletPass& pass : TRY(WalletStore().passes()))
        if (const auto balance = WalletCurrencyAmountMake(pass.balance, pass.currencyCode);
            balance && pass.kind == WalletPass::Kind::peer)
            return PeerAccount({pass.uniqueID, *balance});
    return PeerAccount();
}

// Puts the pass and its balance into one text, such as "ID 12.50", so that a single comparison
// notices either changing. Without an account it is empty.
Result<std::string> stateOfPeerAccount() {
    const PeerAccount account = TRY(storedPeerAccount());
    return account ? account->associatedPassUniqueID + " " + account->currentBalance.amount.text() : "";
}

}  // namespace

std::shared_ptr<WalletPeerPaymentService> WalletPeerPaymentService::sharedInstance() {
    return Program::current().shared<WalletPeerPaymentService>();
}

WalletPeerPaymentService::WalletPeerPaymentService() {
    const auto queue = Program::current().makeQueue("wallet-peer-payments");
    // Shared by both observers, so that a change already seen by one is not posted again by the
    // other.
    const auto known = std::make_shared<std::string>();
    // Holds only the address of the service, so the observers do not keep it alive.
    const Task look = [known, center = NotificationCenter::current(), object = static_cast<const void*>(this)] {
        // A failed read leaves the known state untouched, and the next successful look is compared
        // with the last good one.
        const auto now = stateOfPeerAccount();
        if (now && std::exchange(*known, *now) != *now)
            center->post(WalletPeerPaymentServiceAccountChangedNotification, object);
    };
    // The first look comes behind the observers and ahead of their calls, so no change slips through.
    queue->suspend();
    passChanges_ = NotifyName(walletPassesChangedName).observe(queue, look);
    // A transaction can move the balance, yet the store then announces only the transactions; the
    // passes' name alone would miss it.
    transactionChanges_ = NotifyName(walletTransactionsChangedName).observe(queue, look);
    *known = stateOfPeerAccount().valueOr("");
    queue->resume();
}

Result<PeerAccount> WalletPeerPaymentService::account() const { return storedPeerAccount(); }
