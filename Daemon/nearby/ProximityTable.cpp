#include "Daemon/nearby/ProximityTable.h"

#include "Daemon/status/Preferences.h"
#include "platform/settings/DeviceFacts.h"

namespace {

constexpr std::string_view everyActionKey = "action";  // with a number behind it: that action alone

constexpr std::pair<std::string_view, int> builtInThresholds[] = {
    {"ppEn", -45}, {"ppEx", -60}, {"ppRp", -45}, {"psEn", -50},
    {"psEx", -65}, {"kb", -60},   {"rafp", -45}, {everyActionKey, -45},
};

}  // namespace

std::optional<SFProximityInfo> ProximityTable::info(std::string_view key, std::string_view peerModel) {
    if (const auto found = overridden(key, peerModel)) return found;
    for (const auto& [name, rssi] : builtInThresholds)
        if (name == key) return SFProximityInfo{rssi};
    return std::nullopt;
}

std::shared_ptr<SFProximityEstimator> ProximityTable::estimatorForAction(std::uint32_t actionType,
                                                                         std::string_view peerModel) {
    const auto own = overridden(std::string(everyActionKey) + std::to_string(actionType), peerModel);
    return SFProximityEstimator::proximityEstimatorWithProximityInfo(own ? own : info(everyActionKey, peerModel));
}

void ProximityTable::prefsChanged() {
    const std::lock_guard lock(mutex_);
    overrides_.reset();
}

std::optional<SFProximityInfo> ProximityTable::overridden(std::string_view key, std::string_view peerModel) {
    const std::lock_guard lock(mutex_);
    if (!overrides_) {
        overrides_ = copySharingPrefValue("proximityTable");
        ownModel_ = Facts().get(facts::modelCode);
    }
    const Dictionary* table = overrides_->as<Dictionary>();
    if (!table) return std::nullopt;

    std::optional<SFProximityInfo> best;
    int bestRank = -1;
    for (const Value& each : table->get(key, Array{table->at(key)})) {
        const Dictionary entry = each.to<Dictionary>().value_or(Dictionary());
        const std::string own = entry.get("model", ""), peer = entry.get("peerModel", "");
        const std::optional<int> rssi = entry.at("rssi").to<int>();
        if (!rssi || (!own.empty() && own != ownModel_) || (!peer.empty() && peer != peerModel)) continue;
        if (const int rank = 2 * !peer.empty() + !own.empty(); rank > bestRank) {
            bestRank = rank;
            best = SFProximityInfo{*rssi};
        }
    }
    return best;
}
