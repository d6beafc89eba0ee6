#include "Daemon/auto-unlock/Ranging.h"

#include <algorithm>

#include "Daemon/auto-unlock-keys/SDAutoUnlockUtilities.h"
#include "Daemon/status/Preferences.h"
#include "platform/wifi/LinkInformation.h"
#include "vuvidir/Logs.h"
#include "vuvidir/SFAutoUnlockErrors.h"

namespace {

constexpr std::size_t rangingKeySize = 64;
constexpr std::uint8_t rangingKeyFill = 0;
constexpr std::int64_t rangingTimeoutStatuses[] = {-1030, -1031, -1040};

bool useRealRangingKey() { return booleanValueForPreference("AUUseRangingKey", true); }
bool useGeonix() { return booleanValueForPreference("AutoUnlockUseGeonix", true); }
bool rangingDisabled() { return booleanValueForPreference("DisableRanging", false); }

Array describe(const wifi::RangingResults& results) {
    Array described;
    for (const wifi::RangingResult& result : results) {
        if (const auto* measurement = std::get_if<wifi::Measurement>(&result))
            described.push_back(
                Dictionary{{"distance", measurement->distance}, {"shouldUnlock", measurement->shouldUnlock}});
        else
            described.push_back(std::get<Dictionary>(result));
    }
    return described;
}

void judge(const wifi::Measurement& measurement, RangingVerdict& verdict) {
    verdict.distance = measurement.distance;
    verdict.inRange = verdict.shouldUnlock = measurement.shouldUnlock;
}

void judge(const Dictionary& result, RangingVerdict& verdict) {
    const auto status = result.get(kRangingStatusKey, std::int64_t{0});
    if (status == 0) {
        verdict.distance = result.at(kRangingDistanceKey).to<double>();
        verdict.inRange = verdict.distance && *verdict.distance < SDAutoUnlockAuthSessionMaxRangeDistance;
    } else if (std::ranges::count(rangingTimeoutStatuses, status) > 0) {
        verdict.timeout =
            autoUnlockError(autoUnlockCode::rangingTimedOut, formatText("Ranging timeout: Results error %d", status));
    }
}

}  // namespace

std::optional<Bytes> linkAddressIn(const Dictionary& zplkInfo) {
    const Bytes* address = zplkInfo.find<Bytes>(kZPLKMacAddressKey);
    return address && address->size() == wifi::linkAddressSize ? std::optional(*address) : std::nullopt;
}

wifi::RangingPeer rangingPeerWithKey(const Bytes& address, std::optional<SecureBytes> key) {
    const bool real = useRealRangingKey();
    if (real) auto_unlock_log.notice("Ranging key exists %{public}@", flagText(key.has_value()));
    SecureBytes rangingKey = real && key ? std::move(*key) : SecureBytes();
    if (rangingKey.size() < rangingKeySize) rangingKey.resize(rangingKeySize, rangingKeyFill);
    auto_unlock_log.notice("Using ranging key (size: %d, realKey %{public}@)", rangingKey.size(), flagText(real));

    if (useGeonix()) return wifi::SecurePeer{address, std::move(rangingKey)};
    return Dictionary{{kRangingStationMacKey, address}, {kRangingKeyKey, Bytes(rangingKey.begin(), rangingKey.end())}};
}

RangingVerdict RangingVerdict::of(const wifi::RangingResults& results, const Error& error) {
    if (rangingDisabled()) return {.inRange = true, .distance = 0};

    RangingVerdict verdict{.wifiRangingResults = describe(results)};
    auto_unlock_log.notice("ZPLK ranging results returned %@, error %d", Value(*verdict.wifiRangingResults),
                           error.code);
    if (error && error.code != 0) {
        verdict.timeout = {error.domain, error.code, formatText("Ranging Timeout (%ld)", error.code)};
    } else if (error) {
        auto_unlock_log.error("Ranging timeout with no error code");
        verdict.timeout = autoUnlockError(autoUnlockCode::rangingTimedOut, "Ranging Timeout");
    } else if (!results.empty()) {
        std::visit([&](const auto& first) { judge(first, verdict); }, results.front());
    }
    if (verdict.inRange) auto_unlock_log.notice("Peer in range");
    return verdict;
}
