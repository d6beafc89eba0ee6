#include "Daemon/flicket/peers/FlicketID.h"

#include "Daemon/flicket/support/FlicketProtocol.h"
#include "Daemon/status/Preferences.h"
#include "platform/queues/Program.h"
#include "platform/settings/Defaults.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/values/Text.h"
#include "vuvidir/Logs.h"

namespace {

constexpr std::string_view flicketIDKey = "FlicketID", ownerKey = "FlicketIDOwner";

struct OwnIdentifier {
    std::string text;  // empty until it is first asked for
};

}  // namespace

std::string copyFlicketID() {
    std::string& own = Program::current().shared<OwnIdentifier>()->text;
    if (!own.empty()) return own;
    const Defaults defaults(daemonDefaultsDomain);
    const std::string stored = defaults.text(flicketIDKey).value_or(""), owner = defaults.text(ownerKey).value_or("");
    if (validFlicketID(stored) && (owner.empty() || owner == Facts().get(facts::deviceID)))
        own = lowerAscii(stored);
    else
        clearFlicketID();
    return own;
}

void clearFlicketID() {
    const std::string identifier = randomFlicketIdentifier();
    flicket_log.notice("Created new Flicket ID (%s)", identifier);
    Program::current().shared<OwnIdentifier>()->text = lowerAscii(identifier);
    const auto written = Defaults(daemonDefaultsDomain).stored.update([&](Dictionary& values) {
        values[flicketIDKey] = identifier;
        values[ownerKey] = Facts().get(facts::deviceID);
    });
    if (!written) flicket_log.error("Failed to store the Flicket ID: %@", written.error());
}

bool validFlicketID(std::string_view identifier) {
    return isUtf8(identifier) && toUtf16(identifier).size() == kFlicketIDLength;
}

std::string randomFlicketIdentifier() {
    const std::string uuid = Device::current().random.uuid().text();
    return uuid.substr(uuid.size() - kFlicketIDLength);
}
