#pragma once

#include "Daemon/auto-unlock-keys/SDVKX.h"

// Passes the steps of two sessions of this device to and fro, B's first, until one has nothing more to say.
vkx::Status SDVKXTestStepAll(vkx::SessionHandle a, vkx::SessionHandle b);

// Plays a whole authorization against a key bag of its own, and leaves nothing behind. The password is the device's
// passcode. Answers the external form of the context that has got the credential: the given one, or a new one.
std::optional<Bytes> SDAutoUnlockTestAuthorizationSession(std::optional<std::string_view> password,
                                                          const std::optional<Bytes>& externalForm);
