#pragma once

#include "platform/queues/Time.h"
#include "platform/values/Error.h"

// Whether there was no room for a message, on a full disk or on its way. After the pause there may be.
bool QDNFoundNoRoom(const Error& error);
inline constexpr Duration QDNRoomPause = 10s;
