#include "vuvidir/RemoteRequests.h"

#include "platform/kondu/Proxy.h"

KONDU_INTERFACE(SFKonduInterface, "SFKonduInterface", (autoFillDismissUserNotification), (autoFillPairingSucceeded),
                (autoFillPromptForPIN), (remoteInteractionSessionRemoteTextEvent),
                (remoteInteractionSessionTextSessionDidBegin), (remoteInteractionSessionTextSessionDidChange),
                (remoteInteractionSessionTextSessionDidEnd), (remoteInteractionSessionEnded))

KONDU_INTERFACE(SFRemoteInteractionRequests, "SFRemoteInteractionRequests", (remoteInteractionSessionActivate),
                (remoteInteractionSessionClearText), (remoteInteractionSessionCommitText),
                (remoteInteractionSessionDeleteTextBackward), (remoteInteractionSessionInsertText),
                (remoteInteractionSessionSetText), (remoteInteractionSessionSendPayload))

KONDU_INTERFACE(SFAutoFillHelperRequests, "SFAutoFillHelperRequests", (autoFillHelperActivate),
                (autoFillHelperDidPickUsername), (autoFillHelperTryPIN), (autoFillHelperUserNotificationDidActivate),
                (autoFillHelperUserNotificationDidDismiss))
