#include "platform/log/Log.h"
#include "platform/settings/RadioFacts.h"
#include "platform/wifi/KnownNetworks.h"
#include "platform/wifi/NetworkKey.h"
#include "tools/cli/SecretInput.h"
#include "tools/cli/Terminal.h"
#include "tools/hotspot/Commands.h"
#include "tools/hotspot/Endings.h"

namespace {

Result<Task> withoutArguments(const Arguments& arguments, Task task) {
    TRY(cli::operands(arguments, 0));
    return task;
}

Result<std::string> readPassphrase() {
    const std::string line(asText(TRY(readSecretLine("Password: "))));
    if (!isWiFiPassphrase(line)) return posixError(posix::invalidArgument, std::string(kWiFiPassphraseRule));
    return line;
}

Result<std::string> networkNameIn(Arguments arguments) {
    const Arguments names = TRY(cli::operands(std::move(arguments), 1));
    if (!isWiFiNetworkName(names[0])) return cli::misuse("a network's name has 1 to 32 bytes");
    return names[0];
}

void printStatus(const WiFiStatus& status, const Error& error) {
    if (error) return endWith(error, {});
    Terminal& terminal = *Terminal::current();
    terminal.print(status.hotspotSwitch ? "The switch is on." : "The switch is off.");
    if (status.hotspotUp)
        terminal.print(formatText("The hotspot \"%@\" is up, and %d %@ joined.", status.hotspotName, status.hosts,
                                  status.hosts == 1 ? "device has" : "devices have"));
    else
        terminal.print(status.hotspotPossible ? "The hotspot is down."
                                              : "The hotspot is down, and there is no connection to share.");
    endWith({}, status.network.empty() ? "This device is on no network."
                                       : "This device is on the network \"" + status.network + "\".");
}

}  // namespace

Result<Task> parseLeave(Arguments arguments) {
    return withoutArguments(arguments, [] { wifiControl().leave(endingWith("This device has left the network.")); });
}

Result<Task> parseOn(Arguments arguments) {
    return withoutArguments(arguments, [] {
        const bool hasWiFi = Facts().get(facts::wifi);
        wifiControl().setHotspotSwitch(
            true, endingWith(hasWiFi ? "The switch is on." : "The switch is on, but Wi-Fi is off."));
    });
}

Result<Task> parseOff(Arguments arguments) {
    return withoutArguments(arguments, [] { wifiControl().setHotspotSwitch(false, endingWith("The switch is off.")); });
}

Result<Task> parseStatus(Arguments arguments) {
    return withoutArguments(arguments, [] { wifiControl().status(printStatus); });
}

Result<Task> parsePassword(Arguments arguments) {
    const bool shows = takeFlag(arguments, "--show");
    TRY(cli::operands(arguments, 0));
    if (shows)
        return Task([] {
            wifiControl().hotspotPassword(
                [](const std::string& password, const Error& error) { endWith(error, password); });
        });
    const std::string password = TRY(readPassphrase());
    return Task([password] { wifiControl().setHotspotPassword(password, endingWith("The password is set.")); });
}

Result<Task> parseRemember(Arguments arguments) {
    const auto mode = takeFlag(arguments, "--private") ? WiFiShareMode::keptPrivate : WiFiShareMode::shared;
    const std::string name = TRY(networkNameIn(std::move(arguments))), passphrase = TRY(readPassphrase());
    const std::string key = TRY(WPAHashPSK(name, passphrase));
    return Task([=] { endWith(WiFiAddKnownNetwork(name, key, mode).error(), "\"" + name + "\" is known."); });
}

Result<Task> parseForget(Arguments arguments) {
    const std::string name = TRY(networkNameIn(std::move(arguments)));
    return Task([name] { endWith(WiFiForgetKnownNetwork(name).error(), "\"" + name + "\" is forgotten."); });
}
