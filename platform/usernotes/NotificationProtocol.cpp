/*
 * Binds four notification interfaces to their names and to the methods that connections may call
 * on them, and builds the service name for a category's extension.
 */
#include "platform/usernotes/NotificationProtocol.h"

#include "platform/kondu/Proxy.h"

KONDU_INTERFACE(usernotes::CenterRequests, "com.velmar.usernotes.center", (attach), (add), (replace), (remove),
                (delivered))
KONDU_INTERFACE(usernotes::CenterObserver, "com.velmar.usernotes.center-observer", (responded), (removed))
KONDU_INTERFACE(usernotes::ExtensionHost, "com.velmar.usernotes.extension-host", (update), (fail), (setPreferredHeight),
                (setActions), (dismiss))
KONDU_INTERFACE(usernotes::ExtensionGuest, "com.velmar.usernotes.extension", (handle), (settle), (receive), (respond))

std::string usernotes::extensionService(std::string_view category) {
    // The category "mail" gives com.velmar.usernotes.extension.mail.
    return "com.velmar.usernotes.extension." + std::string(category);
}
