/*
 * Gives kondu the name and the methods of the three interfaces between clients and the nearby
 * agent. The lists repeat the structs' virtual methods, so a method added there belongs here too.
 */
#include "vuvidir/nearby/SessionRequests.h"

#include "platform/kondu/Proxy.h"

KONDU_INTERFACE(SFSessionListener, "SFSessionListener", (sessionBegan), (sessionSecured), (sessionEnded),
                (messageReceived), (showPIN), (hidePIN), (promptForPIN))

KONDU_INTERFACE(SFDisconnectionListener, "SFDisconnectionListener", (peerDisconnected))

KONDU_INTERFACE(SFSessionRequests, "SFSessionRequests", (serviceActivate), (serviceUpdate), (serviceEndSession),
                (sessionActivate), (sessionPairSetup), (sessionTryPIN), (sessionSendMessage), (sessionSendRequest),
                (observeDisconnections))
