#include "platform/settings/Facts.h"

#include <algorithm>

#include "platform/launch/NotifyName.h"
#include "platform/log/FileLog.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/Announcements.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/FollowUpFacts.h"
#include "platform/settings/LockFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/settings/SettingsFile.h"
#include "platform/settings/UrgentFacts.h"

namespace {

template <class... Kinds>
bool areBothOneOf(const Value& a, const Value& b) {
    return ((a.as<Kinds>() && b.as<Kinds>()) || ...);
}

bool isOfKeyBag(const FactInfo& fact) { return std::ranges::count(facts::lockTopic.facts, &fact) > 0; }

// The device can be locked and unlocked also while its disk is full, and a watch by being taken off.
bool isUrgent(const FactInfo& fact) { return isOfKeyBag(fact) || &fact == &facts::uiLocked || &fact == &facts::wrist; }

// Earlier versions kept them with the others.
Dictionary urgentAmong(const Dictionary& stored) {
    const FactInfo* const urgent[] = {&facts::lockState, &facts::lockDeferred, &facts::uiLocked, &facts::wrist};
    Dictionary found;
    for (const FactInfo* fact : urgent)
        if (stored.contains(fact->name)) found[fact->name] = stored.at(fact->name);
    return found;
}

bool fits(const FactInfo& fact, const Value& value) {
    return areBothOneOf<bool, std::int64_t, std::string, Array, Dictionary>(fact.fallback(), value);
}

Result<void> checkKind(const FactInfo& fact, const Value& value) {
    if (value.isNull() || fits(fact, value)) return {};
    return posixError(posix::invalidArgument, "the fact " + std::string(fact.name) + " is of another kind");
}

Value valueIn(const Dictionary& stored, const FactInfo& fact) {
    const Value& value = stored.at(fact.name);
    return fits(fact, value) ? value : fact.fallback();
}

void announceChange(const std::vector<const FactInfo*>& changed) {
    const auto includes = [&](const FactInfo& fact) { return std::ranges::count(changed, &fact) > 0; };
    const auto isOfAccount = [](const FactInfo* fact) { return fact->name.starts_with(facts::accountName.name); };
    announce(factsChangedName);
    if (std::ranges::any_of(changed, isOfAccount)) announce(facts::accountChangedName);
    if (includes(facts::phoneNumber)) announce(facts::phoneNumberChangedName);
    if (includes(facts::followUpItems)) announce(kNudgewellItemsChangedName);
}

}  // namespace

SettingsFile Facts::file(FactInfo::Lasts lasts) const {
    if (lasts == FactInfo::Lasts::always) return SettingsFile(device_.folder / "facts.plist");
    return SettingsFile(device_.runFolder() / "facts.plist", WhenDamaged::startAfresh);
}

UrgentFacts Facts::urgent(FactInfo::Lasts lasts) const {
    const Path log = FileLog::pathIn(device_.folder);
    if (lasts == FactInfo::Lasts::untilRestart)
        return UrgentFacts(device_.runFolder(), log, {{facts::escrowRecordsDropped.name, true}});
    return UrgentFacts(device_.folder, log, {{facts::lockState.name, facts::bagLocked}, {facts::uiLocked.name, true}});
}

Result<void> Facts::makeRoomForLock() const {
    const SettingsFile usual = file(FactInfo::Lasts::always);
    const Dictionary earlier = urgentAmong(TRY(usual.load()));
    const Result<void> stored = urgent(FactInfo::Lasts::always).set({}, earlier);
    (void)urgent(FactInfo::Lasts::untilRestart).set({});
    if (earlier.empty()) return {};
    TRY(stored);  // or the device would count as unlocked
    (void)usual.update([&](Dictionary& facts) {
        for (const Entry& fact : earlier) facts.erase(fact.key);
    });
    return {};
}

Value Facts::value(const FactInfo& fact) const {
    const bool isKept = lasting_ && fact.lasts == FactInfo::Lasts::always;
    const auto fresh = isKept ? nullptr : isUrgent(fact) ? urgent(fact.lasts).read() : file(fact.lasts).readKept();
    const Dictionary& stored = isKept ? *lasting_ : *fresh;
    // No assertion outlives a restart, so a lock that was still deferred then has happened.
    if (&fact == &facts::lockState && stored.get(facts::lockDeferred.name, false) && !get(facts::unlockedSinceBoot))
        return facts::bagLocked;
    return valueIn(stored, fact);
}

Facts Facts::keeping(Dictionary lasting) const {
    Facts kept(device_);
    lasting.merge(*urgent(FactInfo::Lasts::always).read());
    kept.lasting_ = std::move(lasting);
    return kept;
}

Facts Facts::snapshot() const { return keeping(*file(FactInfo::Lasts::always).readKept()); }

Result<Facts> Facts::read() const { return keeping(TRY(file(FactInfo::Lasts::always).load())); }

Result<void> Facts::set(const FactInfo& fact, Value value) const {
    TRY(checkKind(fact, value));
    const auto lockStatus = [&] { return std::pair(get(facts::lockState), wasUnlockedSinceBoot()); };
    const bool ofKeyBag = isOfKeyBag(fact);
    const auto before = ofKeyBag ? lockStatus() : std::pair<std::int64_t, bool>();

    if (value.isNull() && isUrgent(fact)) value = fact.fallback();
    TRY(&fact == &facts::lockState ? setLockState(std::move(value))
        : isUrgent(fact)           ? urgent(fact.lasts).set({{fact.name, std::move(value)}})
                                   : file(fact.lasts).set(fact.name, std::move(value)));
    announceChange({&fact});
    if (!ofKeyBag) return {};
    const auto now = lockStatus();
    if (now != before) announce(kVaultineLockStatusNotifyToken);
    if (now.second && !before.second) announce(kVaultineFirstUnlockNotifyToken);
    return {};
}

Result<void> Facts::change(const FactValues& values) const {
    const FactInfo::Lasts lasts = values.front().first->lasts;
    std::vector<const FactInfo*> changed;
    for (const auto& [fact, value] : values) {
        CHECK(fact->lasts == lasts && !isUrgent(*fact));
        TRY(checkKind(*fact, value));
        changed.push_back(fact);
    }
    TRY(file(lasts).update([&](Dictionary& stored) {
        for (const auto& [fact, value] : values)
            if (value.isNull())
                stored.erase(fact->name);
            else
                stored[fact->name] = value;
    }));
    announceChange(changed);
    return {};
}

Result<void> Facts::updateValue(const FactInfo& fact, const std::function<void(Value&)>& change) const {
    CHECK(!isUrgent(fact));
    bool differs = false;
    TRY(file(fact.lasts).update([&](Dictionary& stored) {
        const Value before = valueIn(stored, fact);
        Value value = before;
        change(value);
        differs = value != before;
        if (differs) stored[fact.name] = std::move(value);
    }));
    if (differs) announceChange({&fact});
    return {};
}

Result<void> Facts::setLockState(Value state) const {
    // Without these two the device counts as not unlocked yet, and as closed to its peers. That must not keep it open.
    const UrgentFacts untilRestart = urgent(FactInfo::Lasts::untilRestart);
    if (wasUnlockedSinceBoot()) (void)untilRestart.set({{facts::unlockedSinceBoot.name, true}});
    if (get(facts::lockState) == facts::bagUnlocked)
        (void)untilRestart.set({{facts::escrowRecordsDropped.name, false}});
    return urgent(FactInfo::Lasts::always)
        .set({{facts::lockDeferred.name, false}, {facts::lockState.name, std::move(state)}});
}

Subscription Facts::observe(const FactInfo& fact, std::shared_ptr<Queue> queue, Task changed) const {
    return observeAnnounced(
        factsChangedName, std::move(queue), [facts = *this, &fact] { return facts.value(fact); }, std::move(changed));
}

Subscription Facts::observeAny(std::shared_ptr<Queue> queue, Task mayHaveChanged) const {
    return NotifyName(factsChangedName).observe(std::move(queue), std::move(mayHaveChanged));
}

bool Facts::isUnlocked() const {
    const std::int64_t state = get(facts::lockState);
    return state == facts::bagUnlocked || state == facts::bagDisabled;
}

bool Facts::wasUnlockedSinceBoot() const { return isUnlocked() || get(facts::unlockedSinceBoot); }
