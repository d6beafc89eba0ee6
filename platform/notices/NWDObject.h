#pragma once

#include <mutex>
#include <optional>
#include <vector>

#include "platform/queues/Time.h"

// Something that is started once and becomes invalid once. Its handlers run then, in the order in which they were
// added, and one that is added later runs at once. Adding is for any thread.
class NWDObject {
public:
    virtual ~NWDObject() = default;
    virtual void start() = 0;
    virtual void invalidate() = 0;
    void addInvalidationHandler(Task handler);

protected:
    void runInvalidationHandlers();

private:
    std::mutex handlersMutex_;
    std::optional<std::vector<Task>> invalidHandlers_{std::in_place};  // nothing once they have run
};
