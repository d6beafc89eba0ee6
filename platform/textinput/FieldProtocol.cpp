#include "platform/textinput/FieldProtocol.h"

#include "platform/kondu/Proxy.h"

KONDU_INTERFACE(textinput::FieldRequests, "com.velmar.sharing.textinput", (stateChanged))
KONDU_INTERFACE(textinput::FieldEvents, "com.velmar.sharing.textinput.field", (key), (unicode), (edit), (refuse))
