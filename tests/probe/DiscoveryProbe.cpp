#include "tests/probe/DiscoveryProbe.h"

#include <map>

#include "platform/launch/Options.h"
#include "platform/log/Log.h"
#include "platform/queues/Program.h"
#include "platform/values/Text.h"
#include "tools/cli/Terminal.h"
#include "vuvidir/SFCoordinatedAlertRequest.h"
#include "vuvidir/SFDeviceDiscovery.h"

namespace {

void endWithError(const Error& error) {
    Terminal::current()->print(formatText("error %d", error.code));
    Program::current().exit(1);
}

void printDevice(std::string_view event, const SFDevice& device) {
    Terminal::current()->print(formatText("%s %s '%s' %d dBm%s%s", event, device.identifier, device.name,
                                          device.bleDevice.rssi, device.paired ? " paired" : "",
                                          device.bleDevice.triggered ? " triggered" : ""));
}

}  // namespace

bool discoverCommand(Arguments arguments) {
    const auto option = [&](std::string_view name, int fallback) {
        return parseNumber<int>(takeOption(arguments, name).value_or("")).value_or(fallback);
    };
    SFDeviceDiscovery& discovery = *Program::current().shared<SFDeviceDiscovery>();
    discovery.changeFlags = option("--changes", 0);
    discovery.setScanRate(option("--rate", SFScanRateNormal));
    discovery.setRssiThreshold(option("--threshold", discovery.rssiThreshold()));
    const auto flags = arguments.size() == 1 ? parseNumber<std::uint32_t>(arguments[0]) : std::nullopt;
    if (!flags) return false;

    discovery.discoveryFlags = *flags;
    discovery.purpose = "probe";
    discovery.deviceFoundHandler = [](const SFDevice& device) { printDevice("found", device); };
    discovery.deviceLostHandler = [](const SFDevice& device) { printDevice("lost", device); };
    discovery.deviceChangedHandler = [](const SFDevice& device, std::uint32_t changes) {
        printDevice(formatText("changed %d", changes), device);
    };
    discovery.interruptionHandler = [] { Terminal::current()->print("interrupted"); };
    discovery.activateWithCompletion(
        [](const Error& error) { error ? endWithError(error) : Terminal::current()->print("discovering"); });
    return true;
}

bool alertCommand(const Arguments& arguments) {
    const auto type = parseNumber<std::uint32_t>(arguments.empty() ? "0" : arguments[0]);
    if (!type || arguments.size() > 1) return false;
    SFCoordinatedAlertRequest& request = *Program::current().shared<SFCoordinatedAlertRequest>();
    request.alertType = *type;
    request.completionHandler = [](bool bestIsMe, const Error& error) {
        if (error) return endWithError(error);
        Terminal::current()->print(bestIsMe ? "this device alerts" : "another device alerts");
        Program::current().exit(0);
    };
    request.start();
    return true;
}

bool nearbyRequest(const std::string& name, std::function<void(const Error&)> done) {
    const std::map<std::string, Array> argumentsOf{
        {"scanActivate", {Dictionary(), kondu::makeTarget([](kondu::Call) {})}},
        {"scanUpdate", {Dictionary()}},
        {"coordinatedAlert", {0}},
        {"displayStringForContactIdentifier", {"", Uuid()}},
        {"contactIdentifierForEmailHash", {"", ""}},
        {"serviceActivate", {"", Dictionary(), kondu::makeTarget([](kondu::Call) {})}},
        {"serviceUpdate", {Dictionary()}},
        {"serviceEndSession", {1, 0}},
        {"sessionActivate", {Uuid(), "", "", kondu::makeTarget([](kondu::Call) {})}},
        {"sessionPairSetup", {false}},
        {"sessionTryPIN", {""}},
        {"sessionSendMessage", {Dictionary(), Dictionary()}},
        {"sessionSendRequest", {1, Dictionary()}},
        {"observeDisconnections", {kondu::makeTarget([](kondu::Call) {})}},
    };
    if (!argumentsOf.contains(name)) return false;
    const auto line = std::make_shared<SFClientLine>(SFMainQueue(), [] {});
    line->service()->receive({name, argumentsOf.at(name),
                              kondu::Replier([line, done](const kondu::Answer& answer) { done(answer.error); })});
    return true;
}
