#pragma once

#include <array>

#include "platform/crypto/SecureBytes.h"
#include "vuvidir/kinhop/SFActivityAdvertisement.h"

struct QDNDevice;

// The 14 bytes that say which activity a device has open. On the air the block is encrypted; in the plain form it is
// not, and counter and tag are zero.
struct SDActivityAdvertisement {
    static constexpr std::size_t size = 14;
    static constexpr std::uint8_t versionBit = 0x01, minorVersionBits = 0x06, copyPasteBit = 0x08;  // of the flags
    static constexpr std::uint8_t pairedDeviceOnlyBit = 0x01;                                       // of the inner ones

    std::uint8_t flags = 0;
    std::array<std::uint8_t, 2> counter{};  // little-endian; it is the nonce
    std::uint8_t tag = 0;
    std::array<std::uint8_t, 1 + SFActivityAdvertisementPayloadSize> block{};  // the inner flags, and the payload

    // A payload of another size than nine bytes counts as none.
    static SDActivityAdvertisement createAdvertisingInformation(const std::optional<Bytes>& payload,
                                                                const std::optional<Dictionary>& options);
    Bytes data() const;
};

SDActivityAdvertisement SDActivityAdvertisementFromData(ByteView data);  // cut, or padded with zeros
std::uint16_t SDCounterFromActivityAdvertisement(const SDActivityAdvertisement& advertisement);

// These two read one whose block is in the clear. A payload of zeros is none.
std::optional<Bytes> SDAdvertismentPayloadFromActivityAdvertisement(const SDActivityAdvertisement& advertisement);
Dictionary SDOptionsFromActivityAdvertisement(const SDActivityAdvertisement& advertisement, bool isHighPriority);

SFPeerDevice SDQDNDeviceToPeerDevice(const QDNDevice& device);
