/*
 * Gathers the account and network that a dialogue passes on, and judges from the list of known
 * peers whether a session's peer is the user's own device; both read the current values at each
 * call.
 */
#include "vuvidir/setup/OwnState.h"

#include <algorithm>

#include "platform/ether/PeerList.h"
#include "platform/sensors/SystemFacts.h"
#include "platform/settings/AccountFacts.h"
#include "platform/wifi/KnownNetworks.h"
#include "platform/wifi/NetworkKey.h"
#include "vuvidir/setup/SetupEvents.h"

namespace setup {

Result<Settings> withAccountAndNetwork(Settings settings, Kind kind) {
    settings.network = Facts().get(facts::wifiNetwork);
    settings.account = Facts().get(facts::accountName);
    if (settings.network.empty()) return statusError(kSFSetupStatusNoWiFi, "this device is on no Wi-Fi network");
    // A TV box may go without an account; its settings then carry an empty name.
    if (settings.account.empty() && kind != Kind::tvBox)
        return statusError(kSFSetupStatusNoAccount, "nobody is signed in on this device");

    const Result<Dictionary> known = WiFiCopyNetworkInfo({{kWiFiInfoName, settings.network}});
    // Not a failure: `key` and `keepsKeyPrivate` stay as the caller passed them.
    if (known.error().is(osStatusDomain, kWiFiNotFoundErr)) return settings;
    if (!known) return known.error();
    settings.key = known->get(kWiFiInfoKey, "");
    // Any mode but `shared` counts as private; a missing one is read as 0.
    settings.keepsKeyPrivate = known->get(kWiFiInfoShareMode, 0) != static_cast<int>(WiFiShareMode::shared);
    return settings;
}

bool isProvenOwnDevice(const SFSessionInfo& session) {
    const auto isThatOwnDevice = [&](const ether::KnownPeer& peer) {
        return peer.own && Uuid::parse(peer.info.bluetoothID) == session.peerDevice.identifier;
    };
    // Any other proof fails before the list is read. A Bluetooth identifier that does not parse
    // matches no peer.
    return session.proof == SFProof::link &&
           std::ranges::any_of(ether::PeerList::read(Device::current()).peers, isThatOwnDevice);
}

}  // namespace setup
