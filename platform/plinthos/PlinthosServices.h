#pragma once

#include <functional>

#include "platform/plinthos/AppState.h"
#include "platform/queues/Time.h"
#include "platform/values/Result.h"

// Small services of the home process. For any queue; completions come later, on the main queue, and a transaction is
// open until then.

// These three do not start the home process.

struct ScreenLockStatus {
    bool locked = false, passcodeSet = false;
};
ScreenLockStatus PLSGetScreenLockStatus();

std::optional<Instant> BLXHIDServicesLastUserEventTime();  // nothing: there was no input since the device started

void PLSUndimScreen();  // turns it on

// These start it.

// Waits for the answer, through the engine.
Result<void> PLSCheckHomeScreenIsAlive();

// Asks for the passcode, above any card. On an unlocked device the passcode is only checked. A device without one is
// unlocked without a question.
// Calling what it answers, on the main queue, withdraws the question, which then counts as refused.
Task PLSRequestPasscodeUnlockUI(std::function<void(bool unlocked)> done);

// For an app that is not installed the error is the status -10814. One that is in front stays there.
void PLSLaunchApplicationWithIdentifier(std::string bundleIdentifier, LaunchInto where,
                                        std::function<void(Error)> done);
// Brings the app to the front and hands it the address. Callers use Workspace, which finds the app.
void PLSOpenURLInApplication(std::string bundleIdentifier, std::string url, std::function<void(Error)> done);
