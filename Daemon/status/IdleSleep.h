#pragma once

#include "platform/power/PowerAssertions.h"

// Keeps the system awake until PowerAssertions::release(). The name tells what for. For any queue.
PowerAssertionID preventIdleSleepAssertion(std::string_view name);
