#include "platform/power/PowerAssertions.h"

#include "platform/launch/process/Spawn.h"
#include "platform/launch/process/Tool.h"
#include "platform/log/Log.h"
#include "platform/queues/Program.h"
#include "platform/settings/DeviceFacts.h"

namespace {
constexpr Log assertions_log{"power"};
}

PowerAssertions::PowerAssertions() : queue_(Program::current().makeQueue("com.velmar.power-assertions")) {}

std::shared_ptr<PowerAssertions> PowerAssertions::current() { return Program::current().shared<PowerAssertions>(); }

PowerAssertionID PowerAssertions::create(Dictionary properties, Duration limit) {
    std::lock_guard lock(mutex_);
    held_[++last_] = std::move(properties);
    if (limit != forever)
        limits_[last_] =
            queue_->after(limit, weakly(this, [assertion = last_](PowerAssertions& self) { self.release(assertion); }));
    changed();
    return last_;
}

void PowerAssertions::release(PowerAssertionID assertion) {
    std::lock_guard lock(mutex_);
    if (const auto limit = limits_.extract(assertion)) queue_->cancel(limit.mapped());
    if (held_.erase(assertion)) changed();
}

std::vector<Dictionary> PowerAssertions::held() const {
    std::lock_guard lock(mutex_);
    std::vector<Dictionary> all;
    for (const auto& [assertion, properties] : held_) all.push_back(properties);
    return all;
}

void PowerAssertions::changed() {
    queue_->async(weakly(this, [](PowerAssertions& self) {
        if (self.held().empty()) {
            self.inhibitor_.cancel();
            self.inhibitorsInput_ = {};
        } else if (!self.inhibitor_ && Facts().get(facts::keepAwake)) {
            self.inhibitIdleSleep();
        }
    }));
}

// The computer stays awake while the tool's command runs, and `cat` runs while its input is open.
void PowerAssertions::inhibitIdleSleep() {
    const auto ended = weakly(this, [](PowerAssertions& self, const Error& error) {
        if (!std::exchange(self.failureLogged_, true))
            assertions_log.notice("The computer is not kept awake: %{public}@", error);
    });
    auto input = launch::makePipe();
    if (!input) return queue_->async(std::bind_front(ended, input.error()));
    inhibitorsInput_ = std::move(input->writing);
    const std::string who = "--who=" + queue_->program.name;
    inhibitor_ = launch::runTool({.name = "systemd-inhibit",
                                  .arguments = {"--what=idle", who, "--why=Working with another device", "cat"},
                                  .input = input->reading.get()},
                                 queue_, ended);
}
