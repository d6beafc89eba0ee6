#pragma once

#include "platform/walletui/WalletGroupsController.h"
#include "platform/walletui/WalletRows.h"
#include "platform/walletui/WalletViewController.h"

// The list in which a pass is chosen to be looked at and removed. It follows the library.
class WalletEditPassesViewController final : public WalletViewController {
public:
    WalletEditPassesViewController();

    // Each reports the start and the end of that test. The last removes the first ordinary pass.
    void beginScrollingTestWithTestName(const std::string& name);
    void beginPassSelectionTestWithTestName(const std::string& name);
    void beginPassDeletionTestWithTestName(const std::string& name);

private:
    void reload();
    void select(const WalletPass& pass);
    void runTest(const std::string& name, std::function<bool()> step);

    WalletGroupsController groups_;
    WalletPassRows rows_{page, [this](const WalletPass& pass) { select(pass); }};
    Subscription changes_;
};

class WalletEditPassesNavigationController final : public ui::NavigationController {
public:
    static std::shared_ptr<WalletEditPassesNavigationController> make();

    const std::shared_ptr<WalletEditPassesViewController> list = std::make_shared<WalletEditPassesViewController>();
};
