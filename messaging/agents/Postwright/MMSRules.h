#pragma once

#include "messaging/agents/Postwright/PWTMessage.h"

// Whether the carrier takes the message as an MMS. A refusal is logged. It reads the attachments' files, and waits
// through the engine.
bool canBeSentViaMMS(const PWTMessage& message);
