/*
 * Lists the methods of the four companion protocols, in the order in which the header declares
 * them, and so defines the interfaceOf() specialisations that are declared there.
 */
#include "vuvidir/SFCompanionProtocols.h"

#include "platform/kondu/Proxy.h"

KONDU_INTERFACE(SFCompanionProtocol, "SFCompanionProtocol", (velmarAccountSignedIn), (velmarAccountSignedOut),
                (createServiceManagerWithReply), (createHotspotSessionForClientProxy), (createUnlockManagerWithReply))

KONDU_INTERFACE(SFCompanionStreamEnd, "SFCompanionStreamEnd", (write), (close))

KONDU_INTERFACE(SFCompanionServiceClient, "SFCompanionServiceClient", (streamOpened))

KONDU_INTERFACE(SFCompanionServiceManagerProtocol, "SFCompanionServiceManagerProtocol", (offerService),
                (withdrawService), (openStream))
