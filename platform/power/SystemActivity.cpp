#include "platform/power/SystemActivity.h"

#include "platform/queues/Program.h"
#include "platform/settings/ScreenFacts.h"

SystemActivityAssertion::SystemActivityAssertion(std::string_view name)
    : identifier(assertions_->create({{"AssertType", "SystemIsActive"}, {"AssertName", name}})),
      systemState(Facts().get(facts::asleep) ? SystemState::sleepNotReverted : SystemState::awake) {}

SystemActivityAssertion::~SystemActivityAssertion() { assertions_->release(identifier); }

std::shared_ptr<SystemWakes> SystemWakes::current() { return Program::current().shared<SystemWakes>(); }

void SystemWakes::published() {
    changes_ = Facts().observe(facts::asleep, Program::current().mainQueue, weakly(this, [](SystemWakes& self) {
                                   if (Facts().get(facts::asleep)) return;
                                   const std::lock_guard lock(self.mutex_);
                                   self.lastWake_ = Program::current().engine.wallTime();
                               }));
}

std::optional<Date> SystemWakes::lastWakeTime() const {
    const std::lock_guard lock(mutex_);
    return lastWake_;
}
