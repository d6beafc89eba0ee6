#pragma once

#include "platform/ui/Style.h"

class R417SetupMainController;

// The pictures of the speaker that is being set up.
ui::Image speakerPicture(const R417SetupMainController& card);
// Beside one of that colour; 0 is not known. It waits for the asset bundle, and without one shows the speaker alone.
ui::Image speakerPairPicture(const R417SetupMainController& card, std::uint8_t counterpartColor);
// The pair's, if the user has chosen to make one.
ui::Image chosenSpeakerPicture(const R417SetupMainController& card);
