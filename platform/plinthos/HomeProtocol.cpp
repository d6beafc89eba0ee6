#include "platform/plinthos/HomeProtocol.h"

#include "platform/kondu/Proxy.h"

KONDU_INTERFACE(plinthos::HomeRequests, "com.velmar.plinthos", (isAlive), (requestPasscodeUnlock), (launchApplication),
                (openURL), (applications), (watchApplications))
KONDU_INTERFACE(plinthos::ApplicationObserver, "com.velmar.plinthos.application-observer", (applicationChanged))
KONDU_INTERFACE(plinthos::AlertRequests, "com.velmar.plinthos.alerts", (raiseRemoteAlert), (showUserAlert))
KONDU_INTERFACE(plinthos::RemoteAlertObserver, "com.velmar.plinthos.alert-observer", (activated), (deactivated))
