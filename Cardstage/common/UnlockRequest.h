#pragma once

#include "Cardstage/kit/CSGBaseMainController.h"
#include "vuvidir/SFClient.h"

// A passcode keeps the screen locked.
bool isLockedWithPasscode();
// For a page whose words depend on that. A lock takes the card down, so only an unlock can follow.
[[nodiscard]] Subscription observeUnlock(Task unlocked);

// For a button that works only on an unlocked device. Asks for the passcode, and then has conveyd put a new card in
// this one's place, which goes on by itself. Without an unlock the card is dismissed with 10. `failed` runs when no new
// card comes. `button` is the log's word for it. On the main queue.
void unlockAndRetrigger(const std::shared_ptr<CSGBaseMainController>& card, const char* button,
                        std::function<void(SFClient&, kondu::Reply<Error>)> retrigger, Task failed = {});
