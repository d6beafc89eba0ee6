#pragma once

#include "platform/keystore/KeyBag.h"

// Registers the soft key store and the soft credential manager with the running program. Touches no file. Do it
// before anything calls the key store: without one, each such call blocks for 30 seconds.
void registerSoftKeyServices();

// Sets the passcode that the device's key bag asks for when a peer is to be allowed to unlock it. An empty one removes
// it and disables the bag; until one is set no peer can be set up. Works off the queues.
Result<void> setDevicePasscode(Device& device, std::string_view passcode, std::uint32_t rounds = vkx::passcodeRounds);
