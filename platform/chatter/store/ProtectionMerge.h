#pragma once

#include "platform/values/Result.h"

class Device;

// The end of the unprotected file, in which a device keeps its messages until the first unlock.

bool unprotectedDatabaseExists(const Device& device);

// Moves its rows into the real store and marks it, both under its write lock; only then is it removed. After a failure,
// or a crash at any point, this may be done again.
Result<void> deleteUnprotectedDatabase(const Device& device);
