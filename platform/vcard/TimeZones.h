#pragma once

#include "platform/values/Date.h"

// The moment at which the clocks of a zone ("Europe/Rome") show what universal time shows at `reading`. A zone that
// the system does not know stands for the system's own.
Date dateInZone(Date reading, std::string_view zone);
