#include "platform/passes/WalletPeerPaymentService.h"

#include "platform/launch/NotifyName.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/passes/PassLibrary.h"
#include "platform/passes/WalletStore.h"
#include "platform/queues/Program.h"

namespace {

std::optional<WalletPeerPaymentAccount> storedPeerAccount() {
    for (const WalletPass& pass : WalletStore().passes().valueOr({}))
        if (const auto balance = WalletCurrencyAmountMake(pass.balance, pass.currencyCode);
            balance && pass.kind == WalletPass::Kind::peer)
            return WalletPeerPaymentAccount{pass.uniqueID, *balance};
    return {};
}

std::string stateOfPeerAccount() {
    const auto account = storedPeerAccount();
    return account ? account->associatedPassUniqueID + " " + account->currentBalance.amount.text() : "";
}

}  // namespace

std::shared_ptr<WalletPeerPaymentService> WalletPeerPaymentService::sharedInstance() {
    return Program::current().shared<WalletPeerPaymentService>();
}

WalletPeerPaymentService::WalletPeerPaymentService() {
    const auto queue = Program::current().makeQueue("wallet-peer-payments");
    const auto known = std::make_shared<std::string>();
    const Task look = [known, center = NotificationCenter::current(), object = static_cast<const void*>(this)] {
        if (const std::string now = stateOfPeerAccount(); std::exchange(*known, now) != now)
            center->post(WalletPeerPaymentServiceAccountChangedNotification, object);
    };
    // The first look comes behind the observers and ahead of their calls, so no change slips through.
    queue->suspend();
    passChanges_ = NotifyName(walletPassesChangedName).observe(queue, look);
    transactionChanges_ = NotifyName(walletTransactionsChangedName).observe(queue, look);
    *known = stateOfPeerAccount();
    queue->resume();
}

std::optional<WalletPeerPaymentAccount> WalletPeerPaymentService::account() const { return storedPeerAccount(); }
