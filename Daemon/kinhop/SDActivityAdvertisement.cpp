#include "Daemon/kinhop/SDActivityAdvertisement.h"

#include <algorithm>

#include "platform/qdn/QDNDevice.h"
#include "vuvidir/Logs.h"

SDActivityAdvertisement SDActivityAdvertisement::createAdvertisingInformation(
    const std::optional<Bytes>& payload, const std::optional<Dictionary>& options) {
    SDActivityAdvertisement plain;
    if (SFActivityOptionIsSet(options, SFActivityAdvertiserOptionFlagCopyPasteKey)) plain.flags = copyPasteBit;
    if (SFActivityOptionIsSet(options, SFActivityOptionPairedDeviceOnlyKey)) plain.block[0] = pairedDeviceOnlyBit;
    if (payload && payload->size() == SFActivityAdvertisementPayloadSize)
        std::ranges::copy(*payload, plain.block.begin() + 1);
    else if (payload)
        kinhop_log.error("Ignoring currentAdvertisementPayload because it is of incorrect size %d, should be %d",
                         payload->size(), SFActivityAdvertisementPayloadSize);
    return plain;
}

Bytes SDActivityAdvertisement::data() const {
    Bytes bytes{flags, counter[0], counter[1], tag};
    append(bytes, block);
    return bytes;
}

SDActivityAdvertisement SDActivityAdvertisementFromData(ByteView data) {
    if (data.empty())
        kinhop_log.error("Ignoring advertisment data as it is of incorrect size %lu, expected %zu", data.size(),
                         SDActivityAdvertisement::size);
    Bytes bytes(data.begin(), data.end());
    bytes.resize(SDActivityAdvertisement::size);
    SDActivityAdvertisement advertisement{bytes[0], {bytes[1], bytes[2]}, bytes[3]};
    std::ranges::copy(ByteView(bytes).last(advertisement.block.size()), advertisement.block.begin());
    return advertisement;
}

std::uint16_t SDCounterFromActivityAdvertisement(const SDActivityAdvertisement& advertisement) {
    return static_cast<std::uint16_t>(readLittleEndian(advertisement.counter));
}

std::optional<Bytes> SDAdvertismentPayloadFromActivityAdvertisement(const SDActivityAdvertisement& advertisement) {
    Bytes payload(advertisement.block.begin() + 1, advertisement.block.end());
    if (payload == Bytes(payload.size())) return {};
    return payload;
}

Dictionary SDOptionsFromActivityAdvertisement(const SDActivityAdvertisement& advertisement, bool isHighPriority) {
    using Bits = SDActivityAdvertisement;
    const int flags = advertisement.flags;
    Dictionary options{{SFActivityAdvertiserOptionVersionKey, flags & Bits::versionBit},
                       {SFActivityAdvertiserOptionMinorVersionKey, (flags & Bits::minorVersionBits) >> 1},
                       {SFActivityAdvertiserOptionFlagCopyPasteKey, (flags & Bits::copyPasteBit) != 0}};
    if (advertisement.block[0] & Bits::pairedDeviceOnlyBit) options[SFActivityOptionPairedDeviceOnlyKey] = true;
    if (isHighPriority) options[SFActivityOptionHighPriorityKey] = true;
    return options;
}

SFPeerDevice SDQDNDeviceToPeerDevice(const QDNDevice& device) {
    return {.uniqueID = device.uniqueIDOverride,
            .name = device.name,
            .modelIdentifier = device.modelIdentifier,
            .productName = device.productName,
            .productVersion = device.productVersion,
            .productBuildVersion = device.productBuildVersion,
            .enclosureColor = device.enclosureColor,
            .defaultPairedDevice = device.isDefaultPairedDevice};
}
