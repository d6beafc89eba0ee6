#include "platform/wifi/Tetherline.h"

#include "platform/settings/DynamicStore.h"
#include "platform/settings/RadioFacts.h"
#include "platform/wifi/WiFiLog.h"

namespace wifi {

bool Tetherline::hasConnection() {
    const Facts now = Facts().snapshot();
    return now.get(facts::simStatus) == "ready" && now.get(facts::cellularData) && !now.get(facts::airplaneMode);
}

void Tetherline::setSwitch(bool on) {
    on_ = on;
    publish();
}

void Tetherline::setHosts(std::int64_t hosts) {
    hosts_ = hosts;
    publish();
}

void Tetherline::publish() {
    const Dictionary state{{"State", on_ ? kTetherlineStateOn : kTetherlineStateOff},
                           {"Reason", hasConnection() ? 0 : kTetherlineReasonNoConnection},
                           {"Hosts", Dictionary{{"Current", hosts_}, {"Type", Dictionary{{"Wi-Fi", hosts_}}}}}};
    if (state == published_) return;
    if (const Error error = DynamicStore().set(kTetherlineKey, state).error())
        return wifi_log.error("The state of tethering cannot be published: %{public}@", error);
    published_ = state;
}

}  // namespace wifi
