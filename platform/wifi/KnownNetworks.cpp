/*
 * Packs a network's share mode and key into a keychain item under the network's name, and unpacks
 * them for a query.
 */
#include "platform/wifi/KnownNetworks.h"

#include "platform/wifi/NetworkKey.h"
#include "platform/wifi/Secrets.h"

namespace {

// Its data are one byte for the share mode, and the key.
wifi::Secret knownNetwork(const std::string& name) { return {"known-network", name}; }

}  // namespace

Result<Dictionary> WiFiCopyNetworkInfo(const Dictionary& query, std::uint32_t) {
    const std::string name = query.get(kWiFiInfoName, "");
    if (!isWiFiNetworkName(name)) return statusError(kWiFiNotFoundErr);
    const Bytes data = TRY(knownNetwork(name).read());
    // The first byte is read below, so there must be one.
    if (data.empty()) return statusError(kWiFiNotFoundErr);
    // The 33 bytes 3, 0, 0 and so on become share mode 3 and a key of 64 zeros.
    return Dictionary{
        {kWiFiInfoName, name}, {kWiFiInfoShareMode, int{data[0]}}, {kWiFiInfoKey, toHex(ByteView(data).subspan(1))}};
}

Result<void> WiFiAddKnownNetwork(const std::string& name, const std::string& key, WiFiShareMode mode) {
    if (!isWiFiNetworkName(name) || !isWiFiKey(key)) return statusError(kWiFiParamErr, "not a network's name and key");
    Bytes data{static_cast<std::uint8_t>(mode)};
    // isWiFiKey() has already decoded the key once, so fromHex() has a value here.
    append(data, *fromHex(key));
    return knownNetwork(name).write(std::move(data));
}

Result<void> WiFiForgetKnownNetwork(const std::string& name) { return knownNetwork(name).remove(); }
