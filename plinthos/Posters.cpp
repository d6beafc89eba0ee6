#include "plinthos/Posters.h"

namespace {
constexpr std::size_t keptResponsesMax = 16;
}

Subscription Posters::attach(std::string bundleIdentifier, std::shared_ptr<usernotes::CenterObserver> center) {
    const auto added = centers_.emplace(centers_.end(), std::move(bundleIdentifier), std::move(center));
    std::erase_if(kept_, [this](const auto& kept) { return tell(kept.first, kept.second); });
    return Subscription(lifetime_.guard([this, added] { centers_.erase(added); }));
}

void Posters::tellRemoved(const std::string& bundleIdentifier, const std::string& identifier) {
    for (const auto& [bundle, center] : centers_)
        if (bundle == bundleIdentifier) center->removed(identifier);
}

bool Posters::tell(const std::string& bundleIdentifier, const NotificationResponse& response) {
    bool heard = false;
    for (const auto& [bundle, center] : centers_) {
        if (bundle != bundleIdentifier) continue;
        center->responded(response);
        heard = true;
    }
    return heard;
}

void Posters::keepForNextCenter(std::string bundleIdentifier, NotificationResponse response) {
    if (kept_.size() == keptResponsesMax) kept_.pop_front();
    kept_.emplace_back(std::move(bundleIdentifier), std::move(response));
}
