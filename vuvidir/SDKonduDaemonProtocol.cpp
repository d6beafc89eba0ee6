#include "vuvidir/SDKonduDaemonProtocol.h"

#include "platform/kondu/Proxy.h"

KONDU_INTERFACE(SDKonduDaemonProtocol, "SDKonduDaemonProtocol", (establishConnectionWithCompletionHandler))
