#pragma once

#include "platform/passes/WalletDecimal.h"
#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"
#include "platform/values/Result.h"

// Posted in the program's NotificationCenter, on the service's own queue and with the service as its object.
inline constexpr std::string_view WalletPeerPaymentServiceAccountChangedNotification =
    "WalletPeerPaymentServiceAccountChangedNotification";

struct WalletPeerPaymentAccount {
    std::string associatedPassUniqueID;
    WalletCurrencyAmount currentBalance;
};

// The account from which the user pays other people. Hears of a new balance, whichever program has stored it. For any
// queue.
class WalletPeerPaymentService {
public:
    static std::shared_ptr<WalletPeerPaymentService> sharedInstance();
    WalletPeerPaymentService();

    Result<std::optional<WalletPeerPaymentAccount>> account() const;  // as it is now, if there is one

private:
    Subscription passChanges_, transactionChanges_;
};
