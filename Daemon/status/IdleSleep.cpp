#include "Daemon/status/IdleSleep.h"

PowerAssertionID preventIdleSleepAssertion(std::string_view name) {
    return PowerAssertions::current()->create(
        {{"AssertType", "PreventIdleSleep"}, {"BundleID", "com.velmar.Vuvidir"}, {"AssertName", name}});
}
