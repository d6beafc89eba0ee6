#include "platform/notices/NWDObject.h"

#include <utility>

void NWDObject::addInvalidationHandler(Task handler) {
    std::unique_lock lock(handlersMutex_);
    if (invalidHandlers_) return invalidHandlers_->push_back(std::move(handler));
    lock.unlock();
    handler();
}

void NWDObject::runInvalidationHandlers() {
    std::unique_lock lock(handlersMutex_);
    const auto handlers = std::exchange(invalidHandlers_, std::nullopt);
    lock.unlock();
    if (!handlers) return;
    for (const Task& handler : *handlers) handler();
}
