/*
 * Gives the methods of both Lessonet transfer protocols the names under which kondu knows them.
 */
#include "vuvidir/SFFlicketLessonetProtocols.h"

#include "platform/kondu/Proxy.h"

// The name has a part for each parameter, four here, in the order of the C++ declaration.
KONDU_INTERFACE(SDFlicketLessonetTransferManagerProtocol, "SDFlicketLessonetTransferManagerProtocol",
                (updateTransferWithIdentifier,
                 .named("updateTransferWithIdentifier:withState:information:completionHandler:")))

KONDU_INTERFACE(SFFlicketLessonetTransferManagerProtocol, "SFFlicketLessonetTransferManagerProtocol",
                (transferWithIdentifierWasAccepted, .named("transferWithIdentifierWasAccepted:")),
                (transferWithIdentifierWasDeclined, .named("transferWithIdentifierWasDeclined:withFailureReason:")))
