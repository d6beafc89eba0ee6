#include "Cardstage/R417Setup/R417SetupVexaWelcomeViewController.h"

#include "Cardstage/R417Setup/SpeakerPicture.h"
#include "Cardstage/kit/CSGLocalized.h"
#include "platform/accounts/AccountStore.h"
#include "platform/contacts/ContactStore.h"
#include "platform/queues/Program.h"
#include "platform/values/Text.h"

namespace {

constexpr Duration beforeFirstWord = 500ms;

std::string firstNameOfUser() {
    const Result<std::optional<Contact>> me = ContactStore().meCard();
    if (me && *me && !(*me)->givenName.empty()) return (*me)->givenName;
    return AccountStore().primaryAccount().value_or(Account()).firstName;
}

}  // namespace

R417SetupVexaWelcomeViewController::R417SetupVexaWelcomeViewController(ui::Page page)
    : R417SetupPage(std::move(page), "VexaWelcome") {}

void R417SetupVexaWelcomeViewController::viewWillAppear() {
    R417SetupPage::viewWillAppear();
    containerView.setSwipeDismissible(true);
    const std::string name = firstNameOfUser();
    titleLabel_.setText(name.empty() ? CSGLocalizedString("HI_USER")
                                     : CSGLocalizedStringWithFormat("HI_USER_FORMAT", name));
    if (const auto card = mainController()) ui::ImageView(page, "imageView").setImage(speakerPicture(*card));

    textAnimator_.emplace();
    textAnimator_->label1 = ui::Label(page, "vexaLabel1");
    textAnimator_->label2 = ui::Label(page, "vexaLabel2");
    textAnimator_->label1.setFont({.points = 20});
    textAnimator_->setText("");
    if (dialog_) handleVexaDialogA(*dialog_);
}

void R417SetupVexaWelcomeViewController::viewDidDisappear() {
    R417SetupPage::viewDidDisappear();
    vexaWordPlayer_.reset();
}

void R417SetupVexaWelcomeViewController::handleProgressEvent(std::uint32_t event, const Dictionary& info) {
    if (event != SFSetupEventVexaDialogA) return;
    dialog_ = info;
    if (isInWindow()) handleVexaDialogA(info);
}

void R417SetupVexaWelcomeViewController::handleVexaDialogA(const Dictionary& info) {
    titleLabel_.setText(CSGLocalizedString("TRY_ASKING_ME"));
    const std::string text = info.get(kSFSetupVexaTextKey, "");
    if (text.empty()) return log().fault("### VexaWelcome VexaDialogA no text");
    const auto* serialized = info.find<Array>(kSFSetupVexaTimingsKey);
    if (!serialized) return log().fault("### VexaWelcome VexaDialogA no timing info");
    auto timings = SFVexaWordTimingInfo::timingInfoArrayWithSerializableArray(*serialized);
    if (!timings) return log().fault("### VexaWelcome VexaDialogA bad timing info: %@", Value(*serialized));

    textAnimator_->setText(text);
    textAnimator_->setDisplayEndIndex(0);
    SFVexaWordTimingPlayer& player = vexaWordPlayer_.emplace();
    player.flags = 8;
    player.startTime = Program::current().engine.now() + beforeFirstWord;
    player.speechText = text;
    player.wordTimings = std::move(*timings);
    player.wordHandler = [this](const std::string& textSoFar, const std::string&, std::uint32_t flags,
                                const Error& error) { handleVexaDialogAText(textSoFar, flags, error); };
    player.activate();
}

void R417SetupVexaWelcomeViewController::handleVexaDialogAText(const std::string& textSoFar, std::uint32_t flags,
                                                               const Error& error) {
    if (error)
        log().fault("### VexaWelcome VexaDialogA word play failed: %@", error);
    else
        textAnimator_->setDisplayEndIndex(toCodePoints(textSoFar).size());
    const bool wordsDone = flags & SFVexaWordTimingPlayer::flagWordsDone;
    if (wordsDone) log().info("VexaWelcome VexaDialogA words done");
    if (error || wordsDone) vexaWordPlayer_.reset();
}
