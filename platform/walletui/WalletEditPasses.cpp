/*
 * Shows the passes of the library as a list, opens the details of a chosen one and drives the
 * tests of that page. A change of the library is observed on the main queue and ends in reload,
 * which hands the groups' passes to the rows; a choice comes back from the rows through select.
 * The tests go through runTest, which uses shared_from_this, so a shared_ptr must own the
 * controller by then.
 */
#include "platform/walletui/WalletEditPasses.h"

#include "platform/plinthos/Application.h"
#include "platform/queues/Program.h"
#include "platform/walletui/WalletPassPages.h"

WalletEditPassesViewController::WalletEditPassesViewController()
    : WalletViewController("Edit"),
      changes_(
          WalletPassLibrary::sharedInstance()->changes.observe(Program::current().mainQueue, [this] { reload(); })) {
    // The first filling does not wait for a change.
    reload();
}

void WalletEditPassesViewController::reload() {
    // Makes a needless call cheap: without a change neither the rows nor the labels are touched.
    if (!groups_.libraryHasChanged()) return;
    groups_.loadGroupsSynchronously();
    rows_.setPasses(groups_.passes());
    page.outlet("infoLabel").setHidden(groups_.passes()->empty());
    page.outlet("emptyLabel").setHidden(!groups_.passes()->empty());
}

void WalletEditPassesViewController::select(const WalletPass& pass) {
    if (ui::NavigationController* navigation = navigationController())
        navigation->pushViewController(std::make_shared<WalletPassDetailsViewController>(pass), ui::Animated::yes);
}

void WalletEditPassesViewController::runTest(const std::string& name, std::function<bool()> step) {
    Application::current().startedTest(name);
    // Holding the controller beside the step keeps the bare `this` in the steps below valid for as
    // long as they can run.
    WalletRunTestSteps(name, [held = shared_from_this(), step = std::move(step)] { return step(); });
}

void WalletEditPassesViewController::beginScrollingTestWithTestName(const std::string& name) {
    runTest(name, [this] { return rows_.scrollOn(); });
}

void WalletEditPassesViewController::beginPassSelectionTestWithTestName(const std::string& name) {
    // The details are pushed before the test is reported as started, so its step is only the way
    // back. In an empty library nothing is pushed.
    if (!groups_.passes()->empty()) select(groups_.passes()->front());
    runTest(name, [this] {
        if (ui::NavigationController* navigation = navigationController())
            navigation->popToViewController(shared_from_this(), ui::Animated::yes);
        return false;
    });
}

void WalletEditPassesViewController::beginPassDeletionTestWithTestName(const std::string& name) {
    runTest(name, [this, name] {
        if (const WalletPass* pass = groups_.firstPassOfKind(WalletPass::Kind::none))
            if (const Error error = WalletPassLibrary::sharedInstance()->removePass(*pass).error())
                Application::current().failedTest(name, error.text);
        reload();
        return false;
    });
}

std::shared_ptr<WalletEditPassesNavigationController> WalletEditPassesNavigationController::make() {
    const auto navigation = std::make_shared<WalletEditPassesNavigationController>();
    navigation->modalPresentationStyle = ui::ModalPresentationStyle::formSheet;
    navigation->pushViewController(navigation->list, ui::Animated::no);
    return navigation;
}
