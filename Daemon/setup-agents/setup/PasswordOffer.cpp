#include "Daemon/setup-agents/setup/PasswordOffer.h"

#include "Daemon/setup-agents/setup/SetupLog.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/wifi/KnownNetworks.h"
#include "platform/wifi/NetworkKey.h"
#include "vuvidir/Errors.h"
#include "vuvidir/SFUtilities.h"

namespace {

constexpr std::uint32_t networkInfoOptions = 3;

// nullptr unless it is serving clients under that name.
std::shared_ptr<HotspotProvider> hotspotNamed(const std::string& network) {
    const auto hotspot = Program::current().find<HotspotProvider>();
    return hotspot && hotspot->hotspotInUse() && hotspot->hotspotName() == network ? hotspot : nullptr;
}

bool mayShareNetwork(const std::string& network) {
    const Result<Dictionary> known = WiFiCopyNetworkInfo({{kWiFiInfoName, network}}, networkInfoOptions);
    if (known.error().is(osStatusDomain, kWiFiNotFoundErr)) return hotspotNamed(network) != nullptr;
    if (!known)
        setupLog.error("### Unexpected error checking pws sharable: %{public}@", known.error());
    else if (known->get(kWiFiInfoKey, "").empty())
        setupLog.error("### No Wi-Fi PSK to send");
    else if (const auto mode = known->at(kWiFiInfoShareMode).to<std::int32_t>())
        return WiFiShareMode{*mode} == WiFiShareMode::shared;
    else
        setupLog.error("### Get network share mode failed: %d", kSFStatusNotFound);
    return false;
}

}  // namespace

bool shouldOfferPassword(const SFDevice& device) {
    if (device.contactIdentifier.empty()) {
        setupLog.info("Ignoring pw request from non-contact peer");
    } else if (SDStatusMonitor::sharedMonitor()->contactIdentifierIsBlocked(device.contactIdentifier)) {
        setupLog.info("Ignoring pw request from blocked-contact peer");
    } else if (device.requestSSID.empty()) {
        setupLog.info("Ignoring pw request without requestSSID");
    } else {
        const bool shares = mayShareNetwork(device.requestSSID);
        setupLog.info("Should share network \"%{public}@\": %s", IsVelmarInternalBuild() ? device.requestSSID : "*",
                      shares);
        return shares;
    }
    return false;
}

Result<Dictionary> passwordCardInfo(const SFDevice& device) {
    const auto monitor = SDStatusMonitor::sharedMonitor();
    Dictionary info{{"cid", device.contactIdentifier}, {"nw", device.requestSSID}};
    if (const auto name = monitor->computerName()) info["dn"] = *name;
    if (const auto hash = monitor->myVelmarIDEmailHash()) info["eh"] = *hash;
    if (const auto hash = monitor->myVelmarIDPhoneHash()) info["ph"] = *hash;
    if (!info.contains("eh") && !info.contains("ph")) setupLog.error("### Neither email nor phone hashes found");

    if (const auto hotspot = hotspotNamed(device.requestSSID)) {
        const Result<std::string> key = WPAHashPSK(device.requestSSID, hotspot->hotspotPassword());
        if (!key) setupLog.error("Error generating PSK: %@", key.error());
        info.merge({{"hs", true}, {"psk", TRY(key)}});
    }
    return info;
}
