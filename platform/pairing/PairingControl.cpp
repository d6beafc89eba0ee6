/*
 * Makes the methods of Control callable across a connection, by listing them.
 */
#include "platform/pairing/PairingControl.h"

#include "platform/kondu/Proxy.h"

KONDU_INTERFACE(pairing::Control, "com.velmar.courier.pairing", (pairWithWatch), (pairWithPhone), (remove), (activate),
                (archive), (migrate), (abort))
