#include "platform/power/PowerAssertions.h"

#include "platform/queues/Program.h"

std::shared_ptr<PowerAssertions> PowerAssertions::current() { return Program::current().shared<PowerAssertions>(); }

PowerAssertionID PowerAssertions::create(Dictionary properties) {
    std::lock_guard lock(mutex_);
    held_[++last_] = std::move(properties);
    return last_;
}

void PowerAssertions::release(PowerAssertionID assertion) {
    std::lock_guard lock(mutex_);
    held_.erase(assertion);
}

std::vector<Dictionary> PowerAssertions::held() const {
    std::lock_guard lock(mutex_);
    std::vector<Dictionary> all;
    for (const auto& [assertion, properties] : held_) all.push_back(properties);
    return all;
}
