#include "Daemon/core/RunningFeatures.h"

#include <map>

#include "vuvidir/Logs.h"

namespace {

constexpr std::string_view shortForm = "ss";

std::string asLines(std::string text) { return text.empty() || text.ends_with('\n') ? text : text + "\n"; }

}  // namespace

bool selectsOneFeature(std::string_view what) { return what == "qdn" || what == "prox" || what == "autofill"; }

void RunningFeatures::start(const std::vector<Feature>& features, Phase phase) {
    queue_->assertCurrent();
    std::multimap<int, const Feature*> ordered;
    for (const Feature& feature : features)
        if (feature.phase == phase) ordered.emplace(feature.order, &feature);

    for (const auto& [order, feature] : ordered) {
        if (feature->wanted && !feature->wanted()) continue;
        daemon_log.debug("Starting %{public}@", feature->name);
        if (const auto component = feature->make()) {
            running_.push_back({feature->name, component});
            component->activate(queue_);
        }
    }
}

void RunningFeatures::prefsChanged() {
    queue_->assertCurrent();
    for (const Running& feature : running_) feature.component->prefsChanged();
}

void RunningFeatures::invalidate() {
    for (; !running_.empty(); running_.pop_back()) running_.back().component->invalidate();
}

std::string RunningFeatures::state(std::string_view what) const {
    queue_->assertCurrent();
    const StateLevel level = what == shortForm ? StateLevel::brief : StateLevel::full;
    std::string text;
    for (const Running& feature : running_)
        if (!selectsOneFeature(what) || feature.name == what) text += asLines(feature.component->state(level));
    return text;
}
