/*
 * Lists for kondu the calls of both directions, a viewer's requests and the screen changes sent
 * back; a method added to either interface needs its entry here.
 */
#include "platform/plinthos/ViewerProtocol.h"

#include "platform/kondu/Proxy.h"

KONDU_INTERFACE(plinthos::ViewerRequests, "com.velmar.plinthos.viewer", (watch), (act), (pressHomeButton), (touch),
                (closeWindow), (alerts), (dismissAlert), (showAlert), (notifications), (openNotification),
                (dismissNotification), (openedURLs), (suspendProgram), (sendToApplication), (openNotificationSettings),
                (pressSideButtonTwice))
KONDU_INTERFACE(plinthos::ScreenObserver, "com.velmar.plinthos.screen-observer", (screenChanged))
