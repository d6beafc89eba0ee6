#pragma once

#include "platform/keystore/Drivex.h"
#include "platform/values/Result.h"

// Inside the soft services a refusal travels as an Error that carries its status (statusError). Any other error, such
// as a file that cannot be written, is logged and leaves the service as a general failure.
drivex::Status statusOf(const Result<void>& outcome);

// Success when it holds, else the refusal.
Result<void> require(bool condition, drivex::Status refusal);
