#pragma once

#include <set>

#include "Daemon/auto-unlock-keys/SDAutoUnlockMessages.h"
#include "platform/crypto/SecureBytes.h"
#include "platform/keychain/KeychainKeys.h"
#include "platform/values/Result.h"

// Each long-term key (LTK) lies in the keychain twice, once for each view in which it syncs.
enum class LTKView { legacy, modern };
inline constexpr LTKView bothLTKViews[] = {LTKView::legacy, LTKView::modern};

// The keychain items of auto-unlock. An item's service is the device that it is about. For any queue of the daemon.
namespace unlockKeychain {

using DeviceID = std::string;

// A read has three answers: the item; nothing, since there is none; or an error, since it cannot be read now.
template <class T>
using Read = Result<std::optional<T>>;

// Long-term keys. A record without a key counts as none.
inline constexpr std::uint32_t ltkInfoVersion = 2;
SDAutoUnlockLTKInfo newLTKInfo(const Bytes& ltk, const std::optional<Bytes>& ltkID);
bool storeLongTermKey(const SDAutoUnlockLTKInfo& info, const DeviceID& deviceID, std::string_view name,
                      std::span<const LTKView> views = bothLTKViews);  // in all of them, or in none
Read<SDAutoUnlockLTKInfo> ltkInfoForDeviceID(const DeviceID& deviceID, LTKView view = LTKView::legacy);
std::optional<Bytes> longTermKeyForDevice(const DeviceID& deviceID, LTKView view);
inline std::optional<Bytes> anyLongTermKeyForDeviceID(const DeviceID& deviceID) {
    return longTermKeyForDevice(deviceID, LTKView::legacy);
}
std::optional<Uuid> longTermKeyIDForDeviceID(const DeviceID& deviceID);
std::optional<Date> modificationDataForDeviceID(const DeviceID& deviceID, LTKView view);
Result<std::set<DeviceID>> keychainDevices(LTKView view, const std::optional<DeviceID>& except);

enum class Tombstone { no, yes };  // no: other devices keep theirs
void deleteRemoteLongTermKeyForDeviceID(const DeviceID& deviceID, LTKView view, Tombstone tombstone);

// Escrow secrets, which can be read only while the device is unlocked. An item of the old form is the bare secret.
bool storeEscrowSecret(ByteView secret, const std::string& pairingID, const DeviceID& deviceID);
std::optional<SecureBytes> escrowSecretForDevice(const DeviceID& deviceID);  // gives an old item the new form
std::optional<std::string> keyPairingIDForDeviceID(const DeviceID& deviceID);
bool escrowSecretExistsForDevice(const DeviceID& deviceID);
std::optional<Date> escrowSecretCreationDateForDeviceID(const DeviceID& deviceID);
bool deleteEscrowSecretForDeviceID(const DeviceID& deviceID);  // false: one may be left
void deleteAllEscrowSecrets();

// Ranging keys. The deletions answer whether there was something to delete.
bool storeRangingKey(ByteView key, const DeviceID& deviceID);
std::optional<SecureBytes> rangingKeyForDeviceID(const DeviceID& deviceID);
bool deleteRangingKeyForDeviceID(const DeviceID& deviceID);
bool deleteAllRangingKeys();
std::vector<DeviceID> devicesWithVisibleRangingKeys();  // items of the old form

}  // namespace unlockKeychain
