/*
 * Makes the hotspot's password and keeps it as one keychain item. read() turns a missing item into
 * an empty string, while other errors pass through.
 */
#include "platform/wifi/HotspotPassword.h"

#include "platform/wifi/NetworkKey.h"
#include "platform/wifi/Secrets.h"

std::string generateWiFiPassword(Random& random) {
    constexpr std::string_view alphabet = "abcdefghijklmnopqrstuvwxyz0123456789", digits = alphabet.substr(26);
    std::string password(12, ' ');
    // Draws all twelve characters again until both kinds occur: "abcdefghijkl" is dropped for want
    // of a digit. Mending single characters instead would make some passwords likelier than
    // others.
    do {
        for (char& each : password) each = alphabet[random.below(alphabet.size())];
    } while (password.find_first_of(digits) == password.npos || password.find_first_not_of(digits) == password.npos);
    return password;
}

namespace hotspotPassword {
namespace {
wifi::Secret item() { return {"hotspot", "password"}; }
}  // namespace

Result<std::string> read() {
    const Result<Bytes> stored = item().read();
    if (stored) return std::string(asText(*stored));
    if (stored.error().is(osStatusDomain, kWiFiNotFoundErr)) return "";
    return stored.error();
}

Result<void> write(const std::string& password) {
    if (!isWiFiPassphrase(password)) return statusError(kWiFiParamErr, std::string(kWiFiPassphraseRule));
    return item().write(toBytes(password));
}

Result<std::string> writeUnlessStored(const std::string& password) {
    // An item that is already there is no error, so the read below gives the later caller the
    // earlier password.
    TRY(item().addUnlessStored(toBytes(password)));
    return read();
}

}  // namespace hotspotPassword
