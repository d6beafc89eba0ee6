#pragma once

class R417SetupMainController;

namespace r417 {

// What the start button shows in place of a setup, by the card's test mode and flags. False: nothing, and the setup is
// to start.
bool takeShortcut(R417SetupMainController& main);

}  // namespace r417
