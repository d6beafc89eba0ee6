#include "platform/settings/Facts.h"

#include "platform/kondu/LauncherLine.h"
#include "platform/launch/NotifyName.h"
#include "platform/queues/Program.h"
#include "platform/settings/LockFacts.h"
#include "platform/settings/SettingsFile.h"

namespace {

constexpr const char* factsChangedName = "com.velmar.device.factsChanged";

SettingsFile fileFor(const FactInfo& fact, const Device& device) {
    return SettingsFile((fact.lasts == FactInfo::Lasts::always ? device.folder : device.runFolder()) / "facts.plist");
}

template <class... Kinds>
bool areBothOneOf(const Value& a, const Value& b) {
    return ((a.as<Kinds>() && b.as<Kinds>()) || ...);
}

bool fits(const FactInfo& fact, const Value& value) {
    return areBothOneOf<bool, std::int64_t, std::string, Array, Dictionary>(fact.fallback(), value);
}

}  // namespace

Value Facts::value(const FactInfo& fact) const {
    Value stored = fileFor(fact, device_).read().at(fact.name);
    return fits(fact, stored) ? stored : fact.fallback();
}

Result<void> Facts::set(const FactInfo& fact, Value value) const {
    if (!value.isNull() && !fits(fact, value))
        return posixError(posix::invalidArgument, "the fact " + std::string(fact.name) + " is of another kind");
    if (&fact == &facts::lockState && wasUnlockedSinceBoot())
        TRY(fileFor(facts::unlockedSinceBoot, device_).set(facts::unlockedSinceBoot.name, true));
    if (&fact == &facts::lockState && get(facts::lockState) == facts::bagUnlocked)
        TRY(fileFor(facts::escrowRecordsDropped, device_).set(facts::escrowRecordsDropped.name, {}));
    TRY(fileFor(fact, device_).set(fact.name, std::move(value)));

    const Program* program = Program::currentOrNull();
    if (program && program->find<kondu::LauncherLine>()) NotifyName(factsChangedName).post();
    return {};
}

Subscription Facts::observe(const FactInfo& fact, std::shared_ptr<Queue> queue, Task changed) const {
    const auto last = std::make_shared<Value>(value(fact));
    const auto look = std::make_shared<Task>([facts = *this, &fact, last, changed = std::move(changed)] {
        if (Value now = facts.value(fact); std::exchange(*last, now) != now) changed();
    });
    const Task lookIfObserved = [weak = std::weak_ptr(look)] {
        if (const auto held = weak.lock()) (*held)();
    };
    const auto posts = std::make_shared<Subscription>(NotifyName(factsChangedName).observe(queue, lookIfObserved));
    queue->async(lookIfObserved);  // for a change between the first reading and the registration
    return Subscription([look, posts] {});
}

bool Facts::wasUnlockedSinceBoot() const {
    const std::int64_t state = get(facts::lockState);
    return state == facts::bagUnlocked || state == facts::bagDisabled || get(facts::unlockedSinceBoot);
}
