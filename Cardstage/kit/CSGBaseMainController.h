#pragma once

#include "Cardstage/kit/CSGBaseViewController.h"
#include "Cardstage/kit/CSGCommonNavController.h"
#include "platform/ui/Pagebook.h"
#include "platform/ui/RemoteAlertViewController.h"

// The values in which one card's main controller differs from another's.
struct CardFlow {
    enum class Orientations { portraitOnPhones, current };
    enum class Completion { beforeAlertEnds, afterAlertEnds };

    Log log = gLogCategory_CSGCommon;
    std::string_view logWord = "Main";  // or "Proxy"
    std::string_view pagebook;          // of its pages
    std::string_view name;              // in the reason for which it keeps the screen awake
    Orientations orientations = Orientations::portraitOnPhones;
    bool animatesSwipedAway = false;
    bool ignoresFirstHomePress = false;  // on a locked screen, where that press is meant to unlock
    Completion completion = Completion::beforeAlertEnds;
    int testModes = 0;  // how many have a number; if none, any test flag puts the card in its test mode
};

// What a card is to play, for trying it without its peer.
struct TestMode {
    int number = 0;           // of the test device: the last two digits of its identifier, where all others are 0
    std::uint64_t flags = 0;  // "testParams"
};

// The life of one card: it is configured, presents its first page, makes and shows further ones, and is dismissed
// exactly once. A flow gives its values and fills the hooks. The home process owns it; on the main queue.
class CSGBaseMainController : public PLUIRemoteAlertServiceViewController {
public:
    explicit CSGBaseMainController(CardFlow flow) : flow(flow) {}

    void configureWithContext(const PLSRemoteAlertConfigurationContext& context, Task completion) override;
    void _willAppearInRemoteViewController() override;
    void viewDidAppear() override;
    void viewDidDisappear() override;
    void handleButtonActions(const std::vector<PLUIRemoteAlertButtonAction>& actions) override;
    ui::OrientationMask supportedInterfaceOrientations() const override;
    virtual std::uint64_t desiredHomeButtonEvents() const;

    // Only the first call acts. Its completion runs when the card has left the screen.
    void dismiss(CSGDismissReason reason, Task completion = {});
    bool dismissed() const { return dismissed_; }
    // The pages then play what the card's session would do.
    bool isInTestMode() const { return flow.testModes ? testMode.number != 0 : testMode.flags != 0; }
    void setIdleTimerDisabled(bool disabled);

    const CardFlow flow;
    Dictionary userInfo;
    std::optional<Uuid> deviceIdentifier;
    TestMode testMode;

protected:
    // The hooks, in their order.
    virtual void configure(const PLSRemoteAlertConfigurationContext& /*context*/) {}
    // nullptr: it is not known yet, and presentAppropriateViewControllerIfReady() will ask again.
    virtual std::shared_ptr<ui::ViewController> firstPage() { return nullptr; }
    virtual void start() {}  // the first page is up, if it was known
    virtual void _handleHomeButtonPressed() { dismiss(CSGDismissReasonHomeButton); }
    virtual void willDismiss(CSGDismissReason /*reason*/) {}
    virtual void stop() {}  // the card has disappeared: invalidate the session

    // Presents the first page once it is known, and then does nothing more.
    void presentAppropriateViewControllerIfReady(Task completion = {});
    // The page of that identifier, if it has been made.
    template <class Page>
    std::shared_ptr<Page> existingPage(std::string_view identifier) const {
        const auto found = pages_.find(identifier);
        return found == pages_.end() ? nullptr : std::dynamic_pointer_cast<Page>(found->second);
    }
    // A new one, which takes the place of an earlier one. The arguments follow the ui::Page in its constructor.
    template <class Page, class... Arguments>
    std::shared_ptr<Page> newPage(std::string_view identifier, Arguments&&... arguments) {
        const auto made = std::make_shared<Page>(load(identifier), std::forward<Arguments>(arguments)...);
        adopt(identifier, made);
        return made;
    }
    // Made on first need.
    template <class Page, class... Arguments>
    std::shared_ptr<Page> pageNamed(std::string_view identifier, Arguments&&... arguments) {
        const auto existing = existingPage<Page>(identifier);
        return existing ? existing : newPage<Page>(identifier, std::forward<Arguments>(arguments)...);
    }
    void show(std::shared_ptr<CSGBaseViewController> page, ui::Animated fades = ui::Animated::yes) {
        CSGTransitionToViewControllerEx(vcNav, std::move(page),
                                        fades == ui::Animated::yes ? 0 : +CSGTransitionWithoutFade);
    }
    // For a page that ends the work: an alert or a sheet over the earlier ones has nothing left to decide.
    void dismissWhatLiesOverPages() const;
    // Brings a code page to the top. The flags of the prompt that makes it never show.
    template <class Page, class... Arguments>
    void promptForCode(std::string_view identifier, std::uint32_t flags, std::int32_t throttleSeconds,
                       Arguments&&... arguments) {
        if (!vcNav) return;
        const auto existing = existingPage<Page>(identifier);
        show(existing ? existing : newPage<Page>(identifier, std::forward<Arguments>(arguments)...));
        if (existing) existing->showWithFlags(flags, throttleSeconds);
    }
    // What is on the screen stays there until the card is dismissed.
    void releasePages();

    // With "Small" behind it on a narrow or a turned screen.
    static std::string compactVariant(std::string identifier);

    std::shared_ptr<CSGCommonNavController> vcNav;

private:
    ui::Page load(std::string_view identifier) const;
    void adopt(std::string_view identifier, std::shared_ptr<CSGBaseViewController> page);
    bool isPressToUnlock();

    std::map<std::string, std::shared_ptr<CSGBaseViewController>, std::less<>> pages_;
    bool dismissed_ = false, homePressed_ = false;
};

// The code that the code pages take in their test modes, which a preference may change.
std::string CSGTestPIN(std::string_view preference = "testPIN", std::int64_t unlessSet = 7315);
