/*
 * Runs named performance tests on the card list, the pass library and the list for editing passes,
 * and starts the program. runTest looks the name up in a table and calls the matching method, or
 * leaves the name to the base class. The name as given goes on to startedTest, finishedTest and
 * failedTest, or to the list under test. Screen tests work through the delegate's card list
 * controller, which must exist by then.
 */
#include "wallet/ticketra/TKQApplication.h"

#include <algorithm>

#include "platform/queues/Program.h"
#include "platform/queues/Semaphore.h"
#include "platform/values/Text.h"
#include "platform/walletui/WalletEditPasses.h"
#include "wallet/ticketra/TKQAppDelegate.h"
#include "wallet/ticketra/TKQProductPictures.h"

namespace {
// With the limit below, the longest wait of a whole run is 10 times 5 seconds.
constexpr int presentationCycles = 10;
constexpr Duration presentationCycleLimit = 5s;
}  // namespace

// The base class is initialized first and gets a copy of the pointer; only then is the parameter
// moved into the member. Moving it in the base's argument would leave the member null.
TKQApplication::TKQApplication(std::shared_ptr<TKQAppDelegate> delegate)
    : Application("com.velmar.Ticketra.app", delegate), delegate(std::move(delegate)) {}

bool TKQApplication::runTest(const std::string& name, const Dictionary& options) {
    struct NamedTest {
        std::string_view operation;
        void (TKQApplication::*run)(const std::string&);
    };
    using List = WalletEditPassesViewController;
    // A test can be run once it has a row here. The edit list rows are instances of one template
    // that differ only in the list method they call.
    static constexpr NamedTest tests[] = {
        {"scrollCardList", &TKQApplication::scrollCardList},
        {"selectCard", &TKQApplication::selectCard},
        {"getPassesFromLibrary", &TKQApplication::getPassesFromLibrary},
        {"loadGroupsSynchronously", &TKQApplication::loadGroupsSynchronously},
        {"deletePassFromLibrary", &TKQApplication::deletePassFromLibrary},
        {"presentEditPassesList", &TKQApplication::presentEditPassesList},
        {"scrollEditPassesList", &TKQApplication::inEditPassesList<&List::beginScrollingTestWithTestName>},
        {"selectInEditPassesList", &TKQApplication::inEditPassesList<&List::beginPassSelectionTestWithTestName>},
        {"deleteInEditPassesList", &TKQApplication::inEditPassesList<&List::beginPassDeletionTestWithTestName>},
    };
    // Only the first letter is lowered, so "ScrollCardList" and "scrollCardList" find the same
    // row. An empty name is kept apart because substr(1) throws on an empty string.
    const std::string operation = name.empty() ? "" : lowerAscii(name.substr(0, 1)) + name.substr(1);
    if (const NamedTest* test = std::ranges::find(tests, operation, &NamedTest::operation); test != std::end(tests))
        (this->*test->run)(name);
    else
        Application::runTest(name, options);
    return true;
}

void TKQApplication::gotoBaseTestState() { delegate->cardsViewController()->groupStackView().gotoBaseTestState(); }

void TKQApplication::presentEditPassesWithCompletion(Presented completion) {
    const auto navigation = WalletEditPassesNavigationController::make();
    // The completion holds the controller by shared pointer, so the reference it passes on is
    // valid during the call.
    delegate->cardsViewController()->presentViewController(navigation, ui::Animated::yes,
                                                           [navigation, completion] { completion(*navigation); });
}

void TKQApplication::scrollCardList(const std::string& name) {
    // The reset comes before startedTest, which keeps it out of what the test measures.
    gotoBaseTestState();
    startedTest(name);
    delegate->cardsViewController()->groupStackView().beginScrollCardListTest();
}

void TKQApplication::selectCard(const std::string& name) {
    gotoBaseTestState();
    startedTest(name);
    delegate->cardsViewController()->groupStackView().beginSelectCardTest();
}

void TKQApplication::getPassesFromLibrary(const std::string& name) {
    // Fetched before the start, so that making the shared library is not counted as loading.
    const auto library = WalletPassLibrary::sharedInstance();
    startedTest(name);
    std::ignore = library->load();
    finishedTest(name);
}

void TKQApplication::loadGroupsSynchronously(const std::string& name) {
    startedTest(name);
    // A new controller for each run, so no groups from an earlier one are at hand.
    WalletGroupsController().loadGroupsSynchronously();
    finishedTest(name);
}

// Times the removal only, since loading and searching come before startedTest. It really removes
// the first ordinary pass from the library. With no such pass the error stays empty and the test
// finishes with nothing removed.
void TKQApplication::deletePassFromLibrary(const std::string& name) {
    const auto library = WalletPassLibrary::sharedInstance();
    const std::vector<WalletPass> passes = library->load().valueOr({});
    const auto first = std::ranges::find(passes, WalletPass::Type::ordinary, &WalletPass::type);
    startedTest(name);
    const Error error = first == passes.end() ? Error() : library->removePass(*first).error();
    error ? failedTest(name, error.text) : finishedTest(name);
}

void TKQApplication::presentEditPassesList(const std::string& name) {
    startedTest(name);
    const Semaphore dismissed;  // its copies are one, so a late dismissal still has it to signal
    // One cycle presents the list and dismisses it as soon as it is up, then signals. The screens
    // are handled on the main queue, while the loop below only counts and waits.
    const Task cycle = testsLifetime_.guard([this, dismissed] {
        presentEditPassesWithCompletion([dismissed](ui::ViewController& presented) {
            presented.dismissViewController(ui::Animated::yes, [dismissed] { dismissed.signal(); });
        });
    });
    const Task failed = testsLifetime_.guard([this, name] { failedTest(name, "Presentation timeout."); });
    const Task finished = testsLifetime_.guard([this, name] { finishedTest(name); });
    // The wait must be off the main queue: blocked there, it would hold up the very presentation
    // it waits for.
    Program::current().background([=, mainQueue = Program::current().mainQueue] {
        for (int count = 0; count < presentationCycles; ++count) {
            mainQueue->async(cycle);
            // The limit covers queueing, presenting and dismissing together. If the third cycle is
            // late, the test fails after two full ones, and the return keeps the finish from being
            // reported too.
            if (!dismissed.wait(presentationCycleLimit)) return mainQueue->async(failed);
        }
        mainQueue->async(finished);
    });
}

// The list method is a template argument, so every instance has the plain signature that the table
// of tests needs.
template <void (WalletEditPassesViewController::*begin)(const std::string&)>
void TKQApplication::inEditPassesList(const std::string& name) {
    presentEditPassesWithCompletion(
        [name](WalletEditPassesNavigationController& navigation) { (*navigation.list.*begin)(name); });
}

void walletMain() {
    Program& program = Program::current();
    // Published before the delegate and the application are made, so both can already find it.
    program.publish<WalletProductPictures>(
        std::make_shared<TKQProductPictures>(WalletFileDownloader::sharedImageAssetDownloader()));
    program.publish<Application>(std::make_shared<TKQApplication>(std::make_shared<TKQAppDelegate>()));
}
