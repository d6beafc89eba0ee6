#include "Daemon/setup-agents/setup/SetupPreferences.h"

#include "Daemon/setup-agents/PreferenceReader.h"
#include "Daemon/setup-agents/setup/SetupLog.h"

namespace {

constexpr std::size_t authTagFilterSizeMax = 8;

std::optional<std::string> authTagFilterPreference() {
    const std::optional<Bytes> tag = Defaults(sharingPreferencesDomain).bytes("nearbyAuthTagFilter");
    return tag && tag->size() <= authTagFilterSizeMax ? std::optional(toHex(*tag)) : std::nullopt;
}

int scanSecondsPreference() {
    const std::int64_t seconds = PreferenceReader::number("saScanSeconds").value_or(SetupPreferences::scanWithoutLimit);
    return static_cast<int>(
        std::clamp<std::int64_t>(seconds, SetupPreferences::scanWithoutLimit, SetupPreferences::scanSecondsMax));
}

}  // namespace

void SetupPreferences::read() {
    const PreferenceReader reader{setupLog};
    const bool isSpeaker = SFIsDeviceSonvale();
    reader.store(bleAuthTagFilter, authTagFilterPreference(), "AuthTag filter");
    reader.read(qdpEnabled, "saQDP", false, "Repair QDP enabled");
    reader.read(clientEnabled, "saClientEnabled", !isSpeaker, "Client enabled");
    reader.store(pwsAutoGrantingEnabled, reader.isOn("pwsAutoGrant", false) && IsVelmarInternalBuild(),
                 "Wi-Fi password sharing autoGranting enabled");
    reader.read(pwsGrantingEnabled, "pwsGrantingEnabled", !isSpeaker, "Wi-Fi password sharing granting enabled");
    reader.read(repairEnabled, "saRepairEnabled", isSpeaker, "Repair enabled");
    prefRepairAccounts = prefRepairVPN = prefRepairWiFi = isSpeaker;
    reader.read(repairSilent, "saRepairSilent", true, "Repair silent");
    reader.store(scanSeconds, scanSecondsPreference(), "Scan seconds");
    reader.read(serverEnabled, "saServerEnabled", false, "Server enabled");
    reader.read(watchMigrationEnabled, "saWatchMigration", false, "WatchMigration enabled");
    reader.read(cuffinSetupEnabled, "saWatch", SFIsDevicePhone(), "CuffinSetup enabled");
}
