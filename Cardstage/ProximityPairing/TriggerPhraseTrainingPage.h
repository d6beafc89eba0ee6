#pragma once

#include "Cardstage/ProximityPairing/ProximityPage.h"

// Offers to call the voice assistant through the new earbuds, by its wake phrase. It listens to nothing. On the main
// queue.
class TriggerPhraseTrainingPage final : public ProximityPage {
public:
    struct Delegate {
        Task dismissSetup, skipSetup, continueSetup, showLearnMore;
    };

    TriggerPhraseTrainingPage(ui::Page page, const std::string& audioProductName, Delegate delegate);

    // The wake phrase is not in use yet, and the voice assistant speaks the user's language.
    static bool trainingNeeded();

private:
    void handleDismissButton() override { dismissSetup_(); }

    const Task dismissSetup_;
};
