#include "Daemon/kinhop/IdleSleepAssertion.h"

#include "platform/values/Check.h"

void IdleSleepAssertion::take(std::string_view logLine) {
    CHECK(id_ == 0);
    log_.notice(logLine);
    id_ = PowerAssertions::current()->create(
        {{"AssertType", "PreventIdleSleep"}, {"BundleID", "com.velmar.Vuvidir"}, {"AssertName", name_}});
}

void IdleSleepAssertion::release() {
    if (id_ == 0) return;
    log_.notice("Releasing power assertion");
    PowerAssertions::current()->release(std::exchange(id_, 0));
}
