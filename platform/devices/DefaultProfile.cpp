/*
 * Writes the sharing preferences of a new device and, for the user's own device alone, the facts
 * that keep it awake and name its downloads folder. That folder comes from the desktop's settings,
 * or else is "Downloads" in the home folder.
 */
#include "platform/devices/DefaultProfile.h"

#include <cstdlib>

#include "platform/launch/process/DeviceFolder.h"
#include "platform/settings/Defaults.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/values/Text.h"

namespace {

// Desktops name it in the user's language, in a line XDG_DOWNLOAD_DIR="$HOME/name" or ="/path".
Result<Path> usersDownloadsFolder() {
    constexpr std::string_view key = "XDG_DOWNLOAD_DIR=\"", inHome = "$HOME/";
    const Path home = TRY(launch::homeFolder());
    // A relative path is ignored, as the XDG rules ask.
    const char* setting = std::getenv("XDG_CONFIG_HOME");
    const Path settings = setting && *setting == '/' ? Path(setting) : home / ".config";
    const Bytes lines = readFile(settings / "user-dirs.dirs").valueOr({});
    for (const std::string& line : split(asText(lines), '\n')) {
        if (!line.starts_with(key) || !line.ends_with('"')) continue;
        const std::string value = line.substr(key.size(), line.size() - key.size() - 1);
        // With $HOME/Load this gives Load in the home folder. A bare "$HOME/" fits neither case
        // and is passed over.
        if (value.starts_with(inHome) && value != inHome) return home / value.substr(inHome.size());
        if (value.starts_with('/')) return Path(value);
    }
    return home / "Downloads";
}

}  // namespace

Result<void> applyDefaultProfile(const Device& device) {
    TRY(Defaults(sharingPreferencesDomain, device).stored.update([](Dictionary& preferences) {
        preferences.merge({{"DisableZPLK", true}, {"EnableDemoMode", true}, {"AlternateService", false}});
    }));
    std::error_code absent;
    // Compares the folders themselves, not their spelling, so a link to the own device counts too.
    // If either is absent, they count as different.
    if (!equivalent(device.folder, launch::deviceFolder(launch::ownDeviceName).valueOr({}), absent)) return {};
    const Path downloads = TRY(usersDownloadsFolder());
    std::ignore = makeFolders(downloads);  // later nobody makes it
    return Facts(device).change({{&facts::keepAwake, true}, {&facts::downloadsFolder, downloads.native()}});
}
