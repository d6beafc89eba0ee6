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
constexpr Duration pauseBetweenWrites = 10s;

struct UnstoredIdentifier {
    std::string text;  // empty: the stored one holds
    Instant nextWriteAt;
    bool yields = false;  // to the stored one, which could not be read
};

}  // namespace

std::string copyFlicketID() {
    const Defaults defaults(daemonDefaultsDomain);
    const auto values = defaults.stored.loadKept();
    const std::string stored = values ? (*values)->get(flicketIDKey, "") : "",
                      owner = values ? (*values)->get(ownerKey, "") : "";
    const std::string device = Facts().get(facts::deviceID);
    const bool isOwnerKnown = device.empty() || owner == device;
    const auto unstored = Program::current().shared<UnstoredIdentifier>();
    if (unstored->text.empty()) {
        const bool isOurs = validFlicketID(stored) && (isOwnerKnown || owner.empty());
        if (isOurs && isOwnerKnown) return lowerAscii(stored);
        unstored->text = isOurs ? stored : randomFlicketIdentifier();
        unstored->yields = !values;
    }

    std::string identifier = unstored->text;
    const Instant now = Program::current().engine.now();
    if (now < unstored->nextWriteAt) return lowerAscii(identifier);
    const auto written = defaults.stored.update([&](Dictionary& values) {
        const std::string earlier = values.get(flicketIDKey, "");
        if (unstored->yields && validFlicketID(earlier) && values.get(ownerKey, "") == device) identifier = earlier;
        values[flicketIDKey] = identifier;
        values[ownerKey] = device;
    });
    if (written) {
        if (identifier == unstored->text && identifier != stored)
            flicket_log.notice("Created new Flicket ID (%s)", identifier);
        *unstored = {};
    } else {
        flicket_log.error("Failed to store the Flicket ID: %@", written.error());
        unstored->nextWriteAt = now + pauseBetweenWrites;
    }
    return lowerAscii(identifier);
}

void clearFlicketID() { *Program::current().shared<UnstoredIdentifier>() = {randomFlicketIdentifier(), {}}; }

bool validFlicketID(std::string_view identifier) {
    return isUtf8(identifier) && toUtf16(identifier).size() == kFlicketIDLength;
}

std::string randomFlicketIdentifier() {
    const std::string uuid = Device::current().random.uuid().text();
    return uuid.substr(uuid.size() - kFlicketIDLength);
}
