/*
 * Describes Warden and its one method, hold, to kondu.
 */
#include "platform/warden/Warden.h"

#include "platform/kondu/Proxy.h"

KONDU_INTERFACE(Warden, "com.velmar.warden", (hold))
