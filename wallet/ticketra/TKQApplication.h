/*
 * Declares the application object that runs performance tests by name, and the function that
 * starts the program. The tests share one signature, which lets the source file keep them in a
 * table.
 */
#pragma once

#include "platform/plinthos/Application.h"

// Names are enough here, as the classes appear only in pointers, references and template
// parameters.
class TKQAppDelegate;
class WalletEditPassesNavigationController;
class WalletEditPassesViewController;

// The wallet's application object, with its performance tests. Belongs to the main queue.
class TKQApplication final : public Application {
public:
    explicit TKQApplication(std::shared_ptr<TKQAppDelegate> delegate);

    bool runTest(const std::string& name, const Dictionary& options) override;

    // The same object that the base class is given.
    const std::shared_ptr<TKQAppDelegate> delegate;

private:
    using Presented = std::function<void(WalletEditPassesNavigationController&)>;

    void gotoBaseTestState();
    void presentEditPassesWithCompletion(Presented completion);

    void scrollCardList(const std::string& name);
    void selectCard(const std::string& name);
    void getPassesFromLibrary(const std::string& name);
    void loadGroupsSynchronously(const std::string& name);
    void deletePassFromLibrary(const std::string& name);
    void presentEditPassesList(const std::string& name);
    // Defined in the source file, so it can be instantiated only there.
    template <void (WalletEditPassesViewController::*begin)(const std::string&)>
    void inEditPassesList(const std::string& name);

    // Guards the tasks that the presentation test sends through queues. As the last member it is
    // destroyed first.
    Lifetime testsLifetime_;
};

// The program's start function.
void walletMain();
