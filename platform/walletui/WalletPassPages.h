#pragma once

#include "platform/passes/WalletPaymentService.h"
#include "platform/usernotes/UserNotificationCenter.h"
#include "platform/walletui/WalletRows.h"
#include "platform/walletui/WalletViewController.h"

// The front of a pass, as a child of the card list.
class WalletPassFrontViewController : public WalletViewController {
public:
    WalletPassFrontViewController(WalletPass pass, Task showStack);

    const WalletPass& pass() const { return pass_; }
    virtual void setPass(WalletPass pass);  // the same one, read anew
    // Shows a button that keeps the pass ready for a reader. That is only played, and ends with this page.
    void offerPersistentCardEmulation() const;

private:
    WalletPass pass_;
    WalletRows fieldRows_{page, "fieldRows"};
};

// That of a payment pass, with its balance and its latest transactions.
class WalletNavigationDashboardPassViewController final : public WalletPassFrontViewController {
public:
    WalletNavigationDashboardPassViewController(WalletPass pass, Task showStack);

    void setPass(WalletPass pass) override;

private:
    WalletRows transactionRows_{page, "transactionRows"};
};

// All that a pass says, and the way to remove it.
class WalletPassDetailsViewController final : public WalletViewController {
public:
    explicit WalletPassDetailsViewController(WalletPass pass);

private:
    void confirmRemoval();

    const WalletPass pass_;
    WalletRows rows_{page, "rows"};
};

// A transaction, and the bank's question about it for as long as that is open.
class WalletTransactionDetailsViewController final : public WalletViewController {
public:
    WalletTransactionDetailsViewController(WalletPaymentTransaction transaction, WalletPass pass);

private:
    void followTransaction();
    void showRows();
    void offerAnswers() const;
    void submit(const std::string& answer);

    WalletPaymentTransaction transaction_;
    const WalletPass pass_;
    WalletRows rows_{page, "rows"};
    const ui::View sendingLabel_{page, "sendingLabel"};
    UserNotificationCenter notifications_;
    const Subscription changes_;
};
