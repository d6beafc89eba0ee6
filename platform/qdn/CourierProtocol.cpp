#include "platform/qdn/CourierProtocol.h"

#include "platform/kondu/Proxy.h"

KONDU_INTERFACE(qdn::CourierMessages, "com.velmar.courier.messages", (greet), (serve), (post), (note))

KONDU_INTERFACE(qdn::CourierMessagesClient, "com.velmar.courier.messages.client", (deliver))
