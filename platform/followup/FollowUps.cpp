#include "platform/followup/FollowUps.h"

#include <algorithm>

#include "platform/log/Log.h"
#include "platform/queues/Program.h"

namespace {
constexpr Log followUpLog{"follow-up"};
}

void NWLFollowUpController::pendingFollowUpItemsWithCompletion(Completion completion) const {
    std::vector<NWLFollowUpItem> items;
    for (std::string& identifier : textsIn(Facts().value(facts::followUpItems)))
        items.push_back({std::move(identifier)});
    Program::current().background(
        [items = std::move(items), completion = std::move(completion)] { completion(items); });
}

Result<void> QDPFollowUpController::postFollowUpWithContext(const QDPFollowUpContext& context) const {
    followUpLog.notice("Follow-up %{public}s (notify: %d, force: %d)", context.identifier, context.shouldNotify,
                       context.force);
    return Facts().update(facts::followUpItems, [&](Array& items) {
        if (std::ranges::count(items, Value(context.identifier)) == 0) items.push_back(context.identifier);
    });
}
