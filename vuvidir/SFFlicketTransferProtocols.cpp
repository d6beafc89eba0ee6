/*
 * Gives the methods of both transfer-observer protocols the names under which kondu knows them.
 */
#include "vuvidir/SFFlicketTransferProtocols.h"

#include "platform/kondu/Proxy.h"

// The first part of the name stands for the transfer, the second for the action.
KONDU_INTERFACE(SDFlicketTransferManagerProtocol, "SDFlicketTransferManagerProtocol",
                (transfer, .named("transfer:actionTriggeredForAction:")))

KONDU_INTERFACE(SFFlicketTransferObserverProtocol, "SFFlicketTransferObserverProtocol",
                (updatedTransfer, .named("updatedTransfer:")), (removedTransfer, .named("removedTransfer:")),
                (progressOfTransfer, .named("progressOfTransfer:progress:")))
