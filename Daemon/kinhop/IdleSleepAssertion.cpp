#include "Daemon/kinhop/IdleSleepAssertion.h"

#include "Daemon/status/IdleSleep.h"
#include "platform/values/Check.h"

void IdleSleepAssertion::take(std::string_view logLine) {
    CHECK(id_ == 0);
    log_.notice(logLine);
    id_ = preventIdleSleepAssertion(name_);
}

void IdleSleepAssertion::release() {
    if (id_ == 0) return;
    log_.notice("Releasing power assertion");
    PowerAssertions::current()->release(std::exchange(id_, 0));
}
