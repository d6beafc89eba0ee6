#pragma once

#include "platform/log/Log.h"
#include "platform/power/PowerAssertions.h"

// Keeps the system awake while something is on the air.
class IdleSleepAssertion {
public:
    IdleSleepAssertion(std::string name, Log log) : name_(std::move(name)), log_(log) {}

    PowerAssertionID powerAssertionID() const { return id_; }  // 0: not held
    void take(std::string_view logLine);                       // while it is not held
    void release();                                            // nothing if it is not

private:
    const std::string name_;
    const Log log_;
    PowerAssertionID id_ = 0;
};
