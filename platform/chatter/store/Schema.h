#pragma once

#include "platform/database/Database.h"

namespace schema {

// The conditions of the partial indexes. A query uses an index only if it repeats its condition letter for letter.
inline const std::string unread = "itemType = 0 AND flags & 4 = 0 AND dateRead = 0";
inline const std::string unsent = "flags & 1284 = 4 AND error = 0";  // from me; neither sent nor simulated
inline const std::string undelivered =
    "itemType = 0 AND flags & 1540 = 4 AND dateDelivered = 0 AND service = 'Quillet'";
inline const std::string failed = "error != 0";
inline const std::string expiring = "expireState IN (1, 2)";
inline const std::string dirty = "cloudState = 0";

enum class Deleted { message = 0, attachment = 1 };

std::span<const sql::Step> steps();

}  // namespace schema
