#include "Daemon/auto-unlock-keys/SDAutoUnlockZPLKInfo.h"

#include "platform/crypto/Digest.h"

namespace {

using LinkRecord = SDAutoUnlockWiFiZPLKInfo;

constexpr std::pair<std::string_view, proto::u32 LinkRecord::*> linkNumbers[] = {
    {kZPLKDiscoveryMetricKey, &LinkRecord::discoveryMetric},
    {kZPLKMasterChannelKey, &LinkRecord::masterChannel},
    {kZPLKPreferredChannelKey, &LinkRecord::preferredChannel},
    {kZPLKChannelFlagsKey, &LinkRecord::channelFlags},
};

constexpr std::pair<std::string_view, proto::bytes LinkRecord::*> linkBytes[] = {
    {kZPLKMacAddressKey, &LinkRecord::macAddress},
    {kZPLKExtraInfoKey, &LinkRecord::extraInfoData},
};

std::uint32_t lowBitsOf(const Value& number) {
    return static_cast<std::uint32_t>(number.to<std::uint64_t>().value_or(number.to<std::int64_t>().value_or(0)));
}

std::uint64_t stableHashOf(const Value& value) {
    const Bytes* bytes = value.as<Bytes>();
    const Bytes digest = bytes ? sha256(*bytes) : sha256(value.description());
    return readBigEndian(ByteView(digest).first(sizeof(std::uint64_t)));
}

}  // namespace

std::optional<Bytes> SDAutoUnlockZPLKInfoDataForDictionary(const std::optional<Dictionary>& linkInfo) {
    if (!linkInfo) return std::nullopt;
    LinkRecord record;
    for (const auto& [key, field] : linkNumbers) record.*field = lowBitsOf(linkInfo->at(key));
    for (const auto& [key, field] : linkBytes) record.*field = linkInfo->at(key).to<Bytes>();
    return record.data();
}

std::optional<Dictionary> SDAutoUnlockZPLKInfoDictionaryForData(ByteView data) {
    const auto record = proto::decode<LinkRecord>(data);
    if (!record) return std::nullopt;
    Dictionary linkInfo;
    for (const auto& [key, field] : linkNumbers) linkInfo[key] = (*record.*field).value();
    for (const auto& [key, field] : linkBytes)
        if ((*record.*field).has()) linkInfo[key] = (*record.*field).value();
    return linkInfo;
}

SDAutoUnlockZPLKInfoCache SDAutoUnlockZPLKInfoCacheForDictionary(const Dictionary& linkInfo) {
    std::uint64_t hash = 1;
    for (const Entry& entry : linkInfo) hash = hash * 961 + stableHashOf(entry.key) * 31 + stableHashOf(entry.value);

    SDAutoUnlockZPLKInfoCache cache;
    cache.version = 1;
    cache.cacheID = static_cast<std::uint32_t>(hash % 0xfffffffe + 1);
    cache.infoData = SDAutoUnlockZPLKInfoDataForDictionary(linkInfo);
    return cache;
}
