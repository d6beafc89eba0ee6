#pragma once

#include "platform/crypto/SecureBytes.h"
#include "platform/queues/Device.h"

// The keys of the peers that were paired by PIN. They lie in the keychain, for this device only, and count while the
// peer is in the list of paired things.
namespace nearby {

inline constexpr std::size_t sessionKeySize = 32;

std::optional<SecureBytes> storedKeyOf(Device& device, const Uuid& peer);
Result<void> storePairing(Device& device, const Uuid& peer, std::string_view name,
                          ByteView key);  // the peer's own word

}  // namespace nearby
