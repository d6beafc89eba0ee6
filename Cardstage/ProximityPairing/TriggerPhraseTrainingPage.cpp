/*
 * Fills the page that offers the wake phrase and passes its buttons on to the delegate's tasks.
 */
#include "Cardstage/ProximityPairing/TriggerPhraseTrainingPage.h"

#include "Cardstage/kit/CSGLocalized.h"
#include "platform/settings/AssistantFacts.h"
#include "platform/ui/Locale.h"

TriggerPhraseTrainingPage::TriggerPhraseTrainingPage(ui::Page page, const std::string& audioProductName,
                                                     Delegate delegate)
    : ProximityPage(std::move(page), "Train"), dismissSetup_(std::move(delegate.dismissSetup)) {
    // Uses the member, since the parameter `page` has been moved from.
    ui::Label(this->page, "infoLabel").setText(CSGLocalizedStringWithFormat("TRAINING_INFO_FORMAT", audioProductName));
    this->page.on("handleSkipButton", std::move(delegate.skipSetup));
    this->page.on("handleContinueButton", std::move(delegate.continueSetup));
    this->page.on("handleLearnMoreButton", std::move(delegate.showLearnMore));
}

bool TriggerPhraseTrainingPage::trainingNeeded() {
    // Either setting being off is enough to go on to the language, which must be English of any
    // region.
    if (Facts().get(facts::voiceAssistant) && Facts().get(facts::wakePhrase)) return false;
    return ui::Locale::current().languageCode() == "en";
}
