#include "tools/hotspot/Endings.h"

#include "platform/keychain/KeychainKeys.h"
#include "platform/kondu/Call.h"
#include "platform/log/Log.h"
#include "platform/queues/Program.h"
#include "platform/wifi/NetworkKey.h"
#include "tools/cli/Commands.h"
#include "tools/cli/Terminal.h"

namespace {

struct WiFiLine {
    const std::shared_ptr<WiFiControl> control = connectToWiFiControl(Program::current().mainQueue);
};

std::string inPlainWords(const Error& error) {
    if (error.is(osStatusDomain, kWiFiNotFoundErr)) return "That network is not known on this device.";
    if (error.is(osStatusDomain, kKeychainInteractionNotAllowed))
        return "This device has not been unlocked since it started.";
    if (error.is(posix::domain, posix::notSupported))
        return "This device has no connection to share: that takes a phone or a tablet with a ready SIM and cellular "
               "data, outside airplane mode.";
    return error.text.ends_with('.') ? error.text : error.text + ".";
}

}  // namespace

WiFiControl& wifiControl() { return *Program::current().shared<WiFiLine>()->control; }

void endWith(const Error& error, const std::string& line) {
    if (error) return Terminal::current()->fail(cli::refusal(inPlainWords(error)));
    Terminal::current()->end(EXIT_SUCCESS, line);
}

kondu::Reply<Error> endingWith(std::string line) {
    return [line = std::move(line)](const Error& error) { endWith(error, line); };
}

std::string whyNoCredentials(const Error& error, const std::string& source) {
    // The daemon keeps one question to each source, and drops the older.
    if (kondu::isFailure(error, kondu::Failure::unanswered))
        return "A newer command has asked " + source + " too, and gets the answer.";
    // Where a code stands for several things, the error's own text tells them apart.
    constexpr struct {
        int code;
        std::string_view textBegins, words;
    } reasons[] = {
        {104, "", "%@ cannot be asked, since Bluetooth is off here"},
        {posix::notSupported, "", "%@ cannot share its connection now"},
        {posix::networkDown, "Could not send", "The request could not be sent to %@"},
        {posix::networkDown, "", "%@ could not bring its hotspot up"},
        {posix::networkUnreachable, "", "%@ no longer belongs to the account"},
        {posix::timedOut, "", "%@ has not answered"},
        {posix::badMessage, "No peer", "%@ has no Bluetooth identifier"},
        {posix::badMessage, "Could not retrieve", "%@ has answered without a password"},
        {posix::badMessage, "Credentials failed to unarchive", "The answer of %@ cannot be read"},
        {posix::badMessage, "", "The answer of %@ lacks the hotspot's name, password or channel"},
    };
    for (const auto& reason : reasons)
        if (error.is(posix::domain, reason.code) && error.text.starts_with(reason.textBegins))
            return formatText(reason.words, source) + formatText(" (POSIX %d).", error.code);
    return formatText("Asking %@ has failed: %@.", source, error.description());
}
