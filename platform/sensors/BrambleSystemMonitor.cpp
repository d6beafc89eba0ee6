/*
 * Keeps one set of answers worked out from the device's facts and tells the handlers what has
 * changed. Activation subscribes to the facts and takes the first reading. After that, a change
 * leads to look(), which reads everything anew, compares it field by field with the previous
 * answers and queues the handlers of those that differ. Handlers pass through the lifetime's
 * guard, which lets invalidation hold back those still waiting.
 */
#include "platform/sensors/BrambleSystemMonitor.h"

#include "platform/log/Log.h"
#include "platform/queues/Program.h"
#include "platform/sensors/SystemFacts.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/LockFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/settings/ScreenFacts.h"

namespace {

BrambleSystemMonitor::LockState lockStateIn(const Facts& known) {
    using enum BrambleSystemMonitor::LockState;
    // The order counts: a locked screen wins over a disabled key bag. With uiLocked set and
    // lockState at bagDisabled, the answer is locked.
    if (known.get(facts::uiLocked) || !known.isUnlocked()) return locked;
    return known.get(facts::lockState) == facts::bagDisabled ? keyBagDisabled : unlocked;
}

std::optional<Bytes> bluetoothAddressIn(const Facts& known) {
    std::string digits = known.get(facts::bluetoothAddress);
    // "00:11:22:33:44:FF" leaves twelve digits and gives six bytes; "00:11" leaves four and counts
    // as no address.
    std::erase(digits, ':');
    return digits.size() == 12 ? fromHex(digits) : std::nullopt;
}

}  // namespace

BrambleSystemMonitor::BrambleSystemMonitor(std::shared_ptr<Queue> queue)
    : queue_(queue ? std::move(queue) : Program::current().mainQueue) {}

void BrambleSystemMonitor::activateWithCompletion(Task completion) {
    queue_->assertCurrent();
    if (invalidated_) return;
    // This only queues the completion. It runs after this call, when the answers below have been
    // read.
    report(completion);
    // Subscribing comes before reading. The other way round, a change between the two would go
    // unnoticed until the next one.
    factChanges_ = Facts(queue_->program.device).observeAny(queue_, [this] { look(); });
    answers_ = read();
}

void BrambleSystemMonitor::invalidate() {
    queue_->assertCurrent();
    // The flag makes a later activation do nothing, and the reset drops handlers that are queued
    // but have not run.
    invalidated_ = true;
    factChanges_.cancel();
    lifetime_.reset();
}

BrambleSystemMonitor::Answers BrambleSystemMonitor::read() const {
    // One snapshot serves all answers, so that they fit together even if facts change meanwhile.
    const Facts known = Facts(queue_->program.device).snapshot();
    const std::string account = known.get(facts::accountName);
    // Wi-Fi that is on but has no network name counts as not connected, and a move between two
    // named networks leaves the state as it was. The fact for the second factor is true by
    // default, so it counts only with an account name.
    return {
        .screenOn = known.get(facts::screenOn),
        .dugoranAvailable = known.get(facts::cloudDataAvailable),
        .lockState = lockStateIn(known),
        .bluetoothAddress = bluetoothAddressIn(known),
        .wifiState =
            known.get(facts::wifi) && !known.get(facts::wifiNetwork).empty() ? wifiConnected : wifiNotConnected,
        .activeCalls = known.get(facts::activeCalls),
        .account = {account, known.get(facts::accountIdentifier),
                    !account.empty() && known.get(facts::accountTwoFactor)},
    };
}

void BrambleSystemMonitor::look() {
    // The new answers are stored before a handler is queued, so each handler finds them in place.
    const Answers before = std::exchange(answers_, read());
    const auto reportChange = [&](auto answer, const Task& handler) {
        if (before.*answer != answers_.*answer) report(handler);
    };
    reportChange(&Answers::screenOn, screenOnChangedHandler);
    reportChange(&Answers::lockState, systemLockStateChangedHandler);
    reportChange(&Answers::bluetoothAddress, bluetoothAddressChangedHandler);
    reportChange(&Answers::wifiState, wifiStateChangedHandler);
    reportChange(&Answers::activeCalls, callChangedHandler);
    reportChange(&Answers::dugoranAvailable, dugoranChangedHandler);
    reportChange(&Answers::account, primaryVelmarIDChangedHandler);
}

void BrambleSystemMonitor::report(const Task& handler) {
    if (handler) queue_->async(lifetime_.guard(handler));
}

std::string BrambleSystemMonitor::description() const {
    return formatText("BrambleSystemMonitor, screen %s, lock state %d, Wi-Fi state %d, %d calls",
                      screenOn() ? "on" : "off", int{systemLockState()}, int{wifiState()}, activeCallCount());
}
