/*
 * Turns changes of two facts, screen on and interface locked, into one callback. The observers,
 * the constructor and a direct call all lead to refresh(), which reports only a real difference.
 */
#include "plinthos/ScreenState.h"

#include "platform/queues/Program.h"
#include "platform/settings/ScreenFacts.h"

ScreenState::ScreenState(std::function<void(Change)> changed)
    : changed_(std::move(changed)), on_(facts_.get(facts::screenOn)), locked_(facts_.get(facts::uiLocked)) {
    observe();
}

void ScreenState::refresh() {
    const bool wasOn = std::exchange(on_, facts_.get(facts::screenOn));
    const bool wasLocked = std::exchange(locked_, facts_.get(facts::uiLocked));
    if (wasOn == on_ && wasLocked == locked_) return;
    observe();
    changed_({.wentDark = (wasOn && !on_) || (locked_ && !wasLocked), .unlocked = wasLocked && !locked_});
}

// Anew after each change: an observer that has not seen a change does not report its reversal either.
void ScreenState::observe() {
    const auto queue = Program::current().mainQueue;
    const Task look = lifetime_.guard([this] { refresh(); });
    onChanges_ = facts_.observe(facts::screenOn, queue, look);
    lockChanges_ = facts_.observe(facts::uiLocked, queue, look);
    // Looks once more, in case a fact changed after it was read and before the new observers were
    // in place.
    queue->async(look);
}
