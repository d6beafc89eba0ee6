#pragma once

#include "Daemon/auto-unlock/AutoUnlockContext.h"

class AutoUnlockObservers;

bool isFakedInTestMode(AttemptType type);

// Plays an attempt without any watch, with the passcode from the preferences. Its end comes on the main queue.
void generateAttemptForType(AttemptType type, std::optional<Bytes> externalVCMContext, const AutoUnlockContext& context,
                            const AutoUnlockObservers& observers);
