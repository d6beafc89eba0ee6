#include "Cardstage/R417Setup/R417SetupVexaAskMeViewController.h"

#include <algorithm>

#include "Cardstage/kit/CSGLocalized.h"
#include "platform/notices/DistributedCenter.h"
#include "platform/ui/Animation.h"
#include "platform/ui/Locale.h"

namespace {

constexpr std::uint64_t testFlagAskMe = 0x80000;

struct VexaExample {
    std::vector<std::uint32_t> events;
    const char *app, *majorKey, *minorKey;
};
const VexaExample vexaExamples[] = {
    {{SFSetupEventVexaDialogBHome}, "com.velmar.Home", "VEXA_MAJOR_HOME", "VEXA_MINOR_HOME"},
    {{SFSetupEventVexaDialogBNews, SFSetupEventVexaDialogCNews},
     "com.velmar.gazettra",
     "VEXA_MAJOR_NEWS",
     "VEXA_MINOR_NEWS"},
    {{SFSetupEventVexaDialogBWeather, SFSetupEventVexaDialogCWeather},
     "com.velmar.weather",
     "VEXA_MAJOR_WEATHER",
     "VEXA_MINOR_WEATHER"},
    {{SFSetupEventVexaDialogBMusic, SFSetupEventVexaDialogCMusic},
     "com.velmar.Music",
     "VEXA_MAJOR_MUSIC",
     "VEXA_MINOR_MUSIC"},
    {{SFSetupEventVexaDialogBClock}, "com.velmar.clock", "VEXA_MAJOR_CLOCK", "VEXA_MINOR_CLOCK"},
};

const VexaExample* exampleFor(std::uint32_t event) {
    const auto* found = std::ranges::find_if(
        vexaExamples, [&](const VexaExample& example) { return std::ranges::count(example.events, event) > 0; });
    return found == std::end(vexaExamples) ? nullptr : found;
}

constexpr std::pair<std::string_view, std::uint32_t> vexaTestCommands[] = {
    {"home", SFSetupEventVexaDialogBHome},       {"news", SFSetupEventVexaDialogBNews},
    {"newsb", SFSetupEventVexaDialogBNews},      {"newsc", SFSetupEventVexaDialogCNews},
    {"weather", SFSetupEventVexaDialogBWeather}, {"weatherc", SFSetupEventVexaDialogCWeather},
    {"music", SFSetupEventVexaDialogCMusic},     {"musicb", SFSetupEventVexaDialogBMusic},
    {"clock", SFSetupEventVexaDialogBClock},
};

void fadeIn(const ui::View& view, const ui::Motion& motion) {
    if (view.alpha() == 0) ui::animate(motion, [&] { view.setAlpha(1); });
}

}  // namespace

R417SetupVexaAskMeViewController::R417SetupVexaAskMeViewController(ui::Page page)
    : R417SetupPage(std::move(page), "VexaAskMe") {
    constexpr std::uint32_t usualEvents[] = {SFSetupEventVexaDialogBHome, SFSetupEventVexaDialogBNews,
                                             SFSetupEventVexaDialogBWeather, SFSetupEventVexaDialogCMusic};
    for (const std::uint32_t event : usualEvents) {
        const std::string item = formatText("item%d", slots_.size() + 1);
        slots_.push_back({ui::View(this->page, item + "View"), ui::ImageView(this->page, item + "ImageView"),
                          ui::Label(this->page, item + "MajorText"), ui::Label(this->page, item + "MinorText")});
        fill(slots_.back(), event);
        slots_.back().view.setAlpha(0);
    }
    doneButton_.setAlpha(0);
    this->page.on("handleDoneButton", [this] {
        log().info("%{public}s Done button", logWord);
        const auto card = mainController();
        if (card && card->lacksPeerToPeer()) return card->showNoP2PUI();
        dismissWithType(CSGDismissReasonUserClosed);
    });
}

void R417SetupVexaAskMeViewController::viewWillAppear() {
    R417SetupPage::viewWillAppear();
    containerView.setSwipeDismissible(true);
    const auto card = mainController();
    if (!card) return;
    if (card->lacksPeerToPeer()) doneButton_.setTitle(CSGLocalizedString("CONTINUE"));

    const std::string language = card->setupSession.selectedVexaLanguage();
    if (!language.empty())
        for (const Slot& slot : slots_) slot.view.set("rightToLeft", ui::Locale(language).isRightToLeft());
    if (card->testMode.flags & testFlagAskMe)
        testNotification_ = DistributedCenter::current()->observe(
            "com.velmar.sharing.VexaAskMeTest",
            guard([this](const DistributedNotification& notification) { _testHandler(notification.userInfo); }));
}

void R417SetupVexaAskMeViewController::viewDidDisappear() {
    R417SetupPage::viewDidDisappear();
    testNotification_ = {};
}

void R417SetupVexaAskMeViewController::handleProgressEvent(std::uint32_t event, const Dictionary& info) {
    if (exampleFor(event)) showNextViewForEvent(event, info);
}

void R417SetupVexaAskMeViewController::showNextViewForEvent(std::uint32_t event, const Dictionary& info) {
    if (viewCount_ >= slots_.size()) return log().fault("### Bad show view count: %d", viewCount_);
    const Slot& slot = slots_[viewCount_++];
    fill(slot, event, event == SFSetupEventVexaDialogBClock ? info.get(kSFSetupVexaTextKey, "") : "");
    fadeIn(slot.view, {.duration = 500ms});
    fadeIn(doneButton_, {.duration = 1s, .delay = 500ms});
    const auto card = mainController();
    if (card && viewCount_ == slots_.size()) card->logUsageDone(0);
}

void R417SetupVexaAskMeViewController::fill(const Slot& slot, std::uint32_t event, const std::string& words) {
    const VexaExample& example = *exampleFor(event);
    slot.icon.setImage(ui::Image::appIcon(example.app));
    slot.majorText.setText(CSGLocalizedString(example.majorKey));
    slot.minorText.setText(
        CSGLocalizedStringWithFormat("QUOTED_STRING", words.empty() ? CSGLocalizedString(example.minorKey) : words));
}

void R417SetupVexaAskMeViewController::_testHandler(const Dictionary& userInfo) {
    log().warning("VexaaskMe Test Handler: %@", userInfo);
    for (const auto& [command, event] : vexaTestCommands)
        if (userInfo.get("command", "") == command) showNextViewForEvent(event);
}
