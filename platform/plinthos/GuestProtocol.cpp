#include "platform/plinthos/GuestProtocol.h"

#include "platform/kondu/Proxy.h"

KONDU_INTERFACE(plinthos::SceneHost, "com.velmar.plinthos.scene-host", (update), (fail))
KONDU_INTERFACE(plinthos::SceneGuest, "com.velmar.plinthos.scene", (handle), (settle))
KONDU_INTERFACE(plinthos::CardHost, "com.velmar.plinthos.card-host", (update), (fail), (setOptions), (dismiss))
KONDU_INTERFACE(plinthos::CardGuest, "com.velmar.plinthos.card", (handle), (settle), (configure), (appear),
                (pressButtons), (disappear))
KONDU_INTERFACE(plinthos::AppGuest, "com.velmar.plinthos.app", (handle), (settle), (launch), (moveTo), (openURL),
                (perform))
