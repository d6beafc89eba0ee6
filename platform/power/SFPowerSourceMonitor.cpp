#include "platform/power/SFPowerSourceMonitor.h"

#include <algorithm>

#include "platform/queues/Program.h"
#include "platform/settings/DynamicStore.h"
#include "platform/settings/Facts.h"

namespace {

std::uint32_t changesBetween(const SFPowerSource& before, SFPowerSource now) {
    const auto chargeOf = [](auto& source) {
        return std::tie(source.chargeLevel, source.charging, source.state, source.powerState);
    };
    std::uint32_t changes = 0;
    if (chargeOf(now) != chargeOf(before)) changes |= SFPowerSourceMonitor::chargeChanged;
    chargeOf(now) = chargeOf(before);
    if (now != before) changes |= SFPowerSourceMonitor::detailsChanged;
    return changes;
}

}  // namespace

SFPowerSourceMonitor::SFPowerSourceMonitor(std::shared_ptr<Queue> queue)
    : queue_(queue ? std::move(queue) : Program::current().mainQueue) {}

void SFPowerSourceMonitor::activateWithCompletion(std::function<void(const Error&)> completion) {
    queue_->assertCurrent();
    if (invalidated_) return;
    if (completion) report([completion = std::move(completion)] { completion({}); });
    const Device& device = queue_->program.device;
    factChanges_ = Facts(device).observeAny(queue_, [this] { look(); });
    storeChanges_ = DynamicStore(device).watch({std::string(publishedPowerSourcesKey)}, queue_, [this] { look(); });
    look();
}

void SFPowerSourceMonitor::invalidate() {
    queue_->assertCurrent();
    if (std::exchange(invalidated_, true)) return;
    factChanges_.cancel();
    storeChanges_.cancel();
    lifetime_.reset();
    if (invalidationHandler) queue_->async(std::exchange(invalidationHandler, nullptr));
}

void SFPowerSourceMonitor::look() {
    const std::vector<SFPowerSource> before = std::exchange(known_, allPowerSources(queue_->program.device));
    for (const SFPowerSource& source : before)
        if (lostHandler && !std::ranges::count(known_, source.sourceID, &SFPowerSource::sourceID))
            report(std::bind(lostHandler, source));
    for (const SFPowerSource& source : known_) {
        const auto old = std::ranges::find(before, source.sourceID, &SFPowerSource::sourceID);
        if (old == before.end()) {
            if (foundHandler) report(std::bind(foundHandler, source));
        } else if (const std::uint32_t changes = changesBetween(*old, source) & changeFlags;
                   changes && changedHandler) {
            report(std::bind(changedHandler, source, changes));
        }
    }
}

void SFPowerSourceMonitor::report(Task handler) { queue_->async(lifetime_.guard(std::move(handler))); }
