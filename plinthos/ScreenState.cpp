#include "plinthos/ScreenState.h"

#include "platform/queues/Program.h"
#include "platform/settings/ScreenFacts.h"

ScreenState::ScreenState(std::function<void(Change)> changed)
    : changed_(std::move(changed)),
      on_(facts_.get(facts::screenOn)),
      locked_(facts_.get(facts::uiLocked)),
      onChanges_(facts_.observe(facts::screenOn, Program::current().mainQueue, [this] { refresh(); })),
      lockChanges_(facts_.observe(facts::uiLocked, Program::current().mainQueue, [this] { refresh(); })) {}

void ScreenState::refresh() {
    const bool wasOn = std::exchange(on_, facts_.get(facts::screenOn));
    const bool wasLocked = std::exchange(locked_, facts_.get(facts::uiLocked));
    if (wasOn != on_ || wasLocked != locked_)
        changed_({.wentDark = (wasOn && !on_) || (locked_ && !wasLocked), .unlocked = wasLocked && !locked_});
}
