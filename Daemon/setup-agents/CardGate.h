#pragma once

#include "Daemon/status/SystemUI.h"
#include "platform/values/Error.h"

// What must not be on the screen for a card to come by itself.
namespace cardMask {
using namespace systemUI;
inline constexpr std::uint32_t headphones = passcode | cardstage | camera | inCall | authentication,
                               setup = headphones | voiceAssistant | voiceControlAlert,  // and auto-fill
    paymentCard = setup & ~inCall,                                                       //
    stylus = setup & ~(passcode | cardstage);
static_assert(headphones == 0x78800 && setup == 0x7C808 && paymentCard == 0x5C808 && stylus == 0x74008);
}  // namespace cardMask

// Why no card may come now, or no error: cards are suppressed (-6735), the agent's own is up (-6721), or the system
// shows something of the mask (-6709). Two agents may pass in one turn; the home process then queues the second card.
Error cardRefusal(std::uint32_t mask, bool ownCardIsUp);

// The lock screen is up, and nobody has touched the device for more than 30 s.
bool lockScreenIsUnattended();
