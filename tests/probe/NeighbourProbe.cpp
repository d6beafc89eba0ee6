#include "tests/probe/NeighbourProbe.h"

#include "platform/affinor/AffinorLinkClient.h"
#include "platform/launch/Options.h"
#include "platform/log/Log.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/pairing/ZUDudiveDodoziDazazere.h"
#include "platform/queues/Program.h"
#include "platform/values/Json.h"
#include "tools/cli/Terminal.h"

namespace {

void say(std::string_view format, const auto&... arguments) {
    Terminal::current()->print(formatText(format, arguments...));
}

void sayMessage(std::string_view what, const Dictionary& body, const Dictionary& options) {
    say("%s from %s over link type %d: %s", what, options.get(AffinorOptionSenderQDNDeviceID, ""),
        options.get(AffinorOptionDataLinkType, 0), json::write(body));
}

void serveLink(AffinorLinkClient& client, const std::string& requestID) {
    client.setDeviceFoundHandler([](const AffinorDevice& device) { say("found %s", device.name); });
    client.setDeviceLostHandler([](const AffinorDevice& device) { say("lost %s", device.name); });
    client.setInterruptionHandler([] { say("interrupted"); });
    client.registerRequestID(requestID, {}, [](Dictionary request, Dictionary options, auto respond) {
        sayMessage("request", request, options);
        respond(std::move(request), {}, {});
    });
    client.activateWithCompletion([](const Error&) { say("serving"); });
}

void askOverLink(AffinorLinkClient& client, std::string peer, std::string requestID, Dictionary request) {
    client.activateWithCompletion([&client, peer, requestID, request](const Error&) mutable {
        for (const AffinorDevice& device : client.activeDevices())
            if (device.name == peer) peer = device.identifier;
        client.sendRequestID(requestID, request, peer, {}, [](auto response, Dictionary options, const Error& error) {
            error ? say("error %d", error.code) : sayMessage("response", response.value_or(Dictionary()), options);
            Program::current().exit(error ? 1 : 0);
        });
    });
}

struct PairingWatch {
    Subscription notifications;
};

}  // namespace

bool linkCommand(const Arguments& arguments) {
    AffinorLinkClient& client = *Program::current().shared<AffinorLinkClient>();
    if (arguments.size() == 2 && arguments[0] == "serve") return serveLink(client, arguments[1]), true;
    if (arguments.size() != 4 || arguments[0] != "ask") return false;
    const Result<Dictionary> request = json::readDictionary(arguments[3]);
    if (request) askOverLink(client, arguments[1], arguments[2], *request);
    return static_cast<bool>(request);
}

bool pairingCommand(Arguments arguments) {
    const std::optional<std::string> abortReason = takeOption(arguments, "--abort");
    if (!arguments.empty()) return false;
    ZUDudiveDodoziDazazere* const registry = ZUDudiveDodoziDazazere::sharedInstance().get();
    Program::current().shared<PairingWatch>()->notifications =
        NotificationCenter::current()->observe("", registry, [=](const Notification& note) {
            const auto device = note.userInfo.at(ZUDudiveDodoziDazazereDevice).object<PairedRegistryDevice>();
            const int state = note.userInfo.get(ZUDudiveDodoziDazazereCompatibilityState, 0);
            say("%s %s %d", note.name.substr(note.name.rfind('.') + 1),
                device->valueForProperty(PairedRegistryDevicePropertyName).to<std::string>(), state);
            if (abortReason && state == ZUDudiveDodoziDazazere::configure)
                registry->abortPairingWithReason(*abortReason);
        });
    say("watching in state %d", registry->compatibilityState());
    return true;
}
