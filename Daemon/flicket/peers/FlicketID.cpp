#include "Daemon/flicket/peers/FlicketID.h"

#include "Daemon/flicket/support/FlicketProtocol.h"
#include "Daemon/status/Preferences.h"
#include "platform/settings/Defaults.h"
#include "platform/values/Text.h"
#include "vuvidir/Logs.h"

namespace {
constexpr std::string_view flicketIDKey = "FlicketID";
}

std::optional<std::string> copyFlicketID() {
    const Defaults defaults(daemonDefaultsDomain);
    if (const auto stored = defaults.text(flicketIDKey)) return lowerAscii(*stored);

    const std::string created = randomFlicketIdentifier();
    if (const auto stored = defaults.set(flicketIDKey, created); !stored) {
        flicket_log.error("Failed to store the Flicket ID: %@", stored.error());
        return {};
    }
    flicket_log.notice("Created new Flicket ID (%s)", created);
    return lowerAscii(created);
}

void clearFlicketID() {
    if (const auto removed = Defaults(daemonDefaultsDomain).remove(flicketIDKey); !removed)
        flicket_log.error("Failed to clear the Flicket ID: %@", removed.error());
}

bool validFlicketID(std::string_view identifier) {
    return isUtf8(identifier) && toUtf16(identifier).size() == kFlicketIDLength;
}

std::string randomFlicketIdentifier() {
    const std::string uuid = Device::current().random.uuid().text();
    return uuid.substr(uuid.size() - kFlicketIDLength);
}
