#pragma once

#include "platform/values/Result.h"
#include "vuvidir/nearby/SFDevice.h"

// A device nearby asks for a Wi-Fi network. That it is a contact's is only its own word here: the card has it proved
// before any key leaves.

// It is of a contact who is not blocked, and the network is one that may be shared, or this device's hotspot in use.
bool shouldOfferPassword(const SFDevice& device);

// What the card is told besides the usual. It holds a key only for the hotspot.
Result<Dictionary> passwordCardInfo(const SFDevice& device);
