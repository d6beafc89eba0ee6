#pragma once

#include "platform/queues/Time.h"
#include "platform/values/Result.h"

inline constexpr std::string_view exceptionErrorDomain = "Exception";

// An exception that leaves a task ends the program. One that must go on after a call that may throw, into a plug-in for
// example, makes the call through this: it answers the exception as an error, also one from inside Queue::sync.
Result<void> catching(const Task& call);
