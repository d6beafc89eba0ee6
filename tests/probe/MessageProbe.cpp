#include "tests/probe/MessageProbe.h"

#include <algorithm>
#include <set>

#include "platform/kondu/LauncherLine.h"
#include "platform/launch/Options.h"
#include "platform/log/Log.h"
#include "platform/push/PXSConnection.h"
#include "platform/qdn/QDNService.h"
#include "platform/qdn/Topics.h"
#include "platform/queues/Program.h"
#include "platform/values/Json.h"
#include "platform/values/Text.h"
#include "tools/cli/Terminal.h"

namespace {

constexpr std::pair<std::string_view, std::string_view> sendFlags[] = {
    {"--bluetooth", QDNSendMessageOptionRequireBluetoothKey},
    {"--local", QDNSendMessageOptionLocalDeliveryKey},
    {"--force-local", QDNSendMessageOptionForceLocalDeliveryKey},
    {"--fire-and-forget", QDNSendMessageOptionFireAndForgetKey},
    {"--non-waking", QDNSendMessageOptionNonWakingKey},
    {"--receipt", QDNSendMessageOptionWantsClientAcknowledgementKey},
    {"--expects-response", QDNSendMessageOptionExpectsPeerResponseKey},
    {"--continuation", QDNSendMessageOptionActivityContinuationKey},
    {"--enforce-timeouts", QDNSendMessageOptionEnforceRemoteTimeoutsKey},
};
constexpr std::pair<std::string_view, std::string_view> sendTexts[] = {
    {"--uuid", QDNSendMessageOptionUUIDKey},
    {"--queue-one", QDNSendMessageOptionQueueOneIdentifierKey},
    {"--answers", QDNSendMessageOptionPeerResponseIdentifierKey},
    {"--from", QDNSendMessageOptionFromIDKey},
};

void tell(std::string_view format, const auto&... arguments) {
    Terminal::current()->print(formatText(format, arguments...));
}

// After the running callback has returned, and so has been acknowledged.
void endSoon(int status) {
    Program::current().mainQueue->async([status] { Program::current().exit(status); });
}

void tellDevices(std::string_view title, const std::vector<QDNDevice>& devices) {
    tell("%s: %d", title, devices.size());
    for (const QDNDevice& device : devices) tell("  %s", device.description());
}

// Prints all that its service hears, and ends the program when nothing that was sent is awaited any more.
class MessagePrinter final : public QDNServiceDelegate {
public:
    explicit MessagePrinter(std::string_view topic) : service(topic) {}

    void listen() { service.addDelegate(*this, Program::current().mainQueue); }

    QDNService service;
    bool watchesDevices = false, awaitsReceipts = false;
    std::multiset<std::string> awaited;
    int status = 0;

private:
    void tellMessage(std::string_view what, const std::string& fromID, const QDNMessageContext& context) {
        const std::optional<QDNDevice> sender = service.deviceForFromID(fromID);
        tell("from %s: %s [%s]", sender ? sender->name : fromID, what, context.description());
    }

    void finished(const std::string& identifier) {
        if (awaited.extract(identifier) && awaited.empty()) endSoon(status);
    }

    void incomingUnhandledProtobuf(QDNService&, const Account&, const QDNProtobuf& protobuf, const std::string& fromID,
                                   const QDNMessageContext& context) override {
        const std::string_view text = asText(protobuf.data);
        const bool isPlain = isUtf8(text) && withoutControlCharacters(text) == text;
        tellMessage(formatText("type %d%s %s", protobuf.type, protobuf.isResponse ? " response" : "",
                               isPlain ? std::string(text) : "0x" + toHex(protobuf.data)),
                    fromID, context);
    }
    void incomingMessage(QDNService&, const Account&, const Dictionary& message, const std::string& fromID,
                         const QDNMessageContext& context) override {
        tellMessage(json::write(message), fromID, context);
    }
    void didSendWithSuccess(QDNService&, const Account&, const std::string& identifier, bool success,
                            const Error& error, const QDNMessageContext&) override {
        tell("%s %s", identifier, success ? "sent" : "failed: " + error.text);
        if (!success && awaited.contains(identifier)) status = 1;
        if (!success || !awaitsReceipts) finished(identifier);
    }
    void hasBeenDeliveredWithContext(QDNService&, const Account&, const std::string& identifier,
                                     const QDNMessageContext&) override {
        tell("%s delivered", identifier);
        finished(identifier);
    }
    void devicesChanged(QDNService&, const Devices& devices) override {
        if (watchesDevices) tellDevices("devices", devices);
    }
    void nearbyDevicesChanged(QDNService&, const Devices& devices) override {
        if (watchesDevices) tellDevices("nearby", devices);
    }
    void connectedDevicesChanged(QDNService&, const Devices& devices) override {
        if (watchesDevices) tellDevices("connected", devices);
    }
};

MessagePrinter* printerFor(const std::string& topic) {
    if (!qdn::mayUseTopic(kondu::LauncherLine::current()->self(), topic)) {
        Terminal::current()->fail("there is no such topic, or this program has no right to it");
        return nullptr;
    }
    const auto printer = std::make_shared<MessagePrinter>(topic);
    Program::current().publish<MessagePrinter>(printer);
    return printer.get();
}

std::string destinationNamed(const QDNService& service, const std::string& name) {
    for (const QDNDevice& device : service.devices())
        if (device.name == name || device.uniqueID == name) return QDNCopyIDForDevice(device);
    return name == "paired" ? std::string(QDNDefaultPairedDevice) : name;
}

class PushPrinter final : PXSConnectionDelegate {
public:
    explicit PushPrinter(const Arguments& topics) {
        connection_.setDelegate(this);
        connection_.setEnabledTopics(topics);
    }

private:
    void didReceivePublicToken(PXSConnection&, const std::string&) override { tell("has a token"); }
    void didReceiveIncomingMessage(PXSConnection&, const PXSIncomingMessage& message) override {
        tell("push on %s: %s", message.topic, json::write(message.userInfo));
    }

    PXSConnection connection_{PXSEnvironmentProduction, "com.velmar.probe.push", Program::current().mainQueue};
};

}  // namespace

bool devicesCommand(Arguments arguments) {
    const bool watches = takeFlag(arguments, "--watch");
    if (arguments.size() != 1) return false;
    MessagePrinter* printer = printerFor(arguments[0]);
    if (!printer) return true;
    printer->watchesDevices = watches;
    watches ? printer->listen() : endSoon(0);
    tellDevices("devices", printer->service.devices());
    return true;
}

bool sendCommand(Arguments arguments) {
    Dictionary options;
    for (const auto& [flag, key] : sendFlags) options[key] = takeFlag(arguments, flag);
    for (const auto& [option, key] : sendTexts)
        if (const auto text = takeOption(arguments, option)) options[key] = *text;
    const auto timeout =
        parseNumber<double>(takeOption(arguments, "--timeout").value_or(std::to_string(QDNMaxMessageTimeout)));
    const auto type = parseNumber<std::uint16_t>(takeOption(arguments, "--type").value_or("1"));
    const auto priority = parseNumber<int>(takeOption(arguments, "--priority").value_or("300"));
    const auto count = parseNumber<int>(takeOption(arguments, "--count").value_or("1"));
    const bool isResponse = takeFlag(arguments, "--response"), isJson = takeFlag(arguments, "--json");
    if (arguments.size() != 3 || !timeout || !type || !priority || count < 1) return false;
    const Result<Dictionary> dictionary = isJson ? json::readDictionary(arguments[2]) : Dictionary();
    if (!dictionary) return false;
    options[QDNSendMessageOptionTimeoutKey] = *timeout;

    MessagePrinter* printer = printerFor(arguments[0]);
    if (!printer) return true;
    QDNService& service = printer->service;
    printer->awaitsReceipts = options.get(QDNSendMessageOptionWantsClientAcknowledgementKey, false);
    printer->listen();
    QDNService::Destinations to;
    for (const std::string& name : split(arguments[1], ',')) to.push_back(destinationNamed(service, name));

    for (int number = 1; number <= *count; ++number) {
        const std::string text = arguments[2] + (*count > 1 ? " " + std::to_string(number) : "");
        const auto identifier = isJson
                                    ? service.sendMessage(*dictionary, to, *priority, options)
                                    : service.sendProtobuf({toBytes(text), *type, isResponse}, to, *priority, options);
        if (identifier) {
            printer->awaited.insert(*identifier);
        } else {
            tell("refused: %s", identifier.error().text);
            printer->status = 1;
        }
    }
    tell("accepted %d", printer->awaited.size());
    if (printer->awaited.empty()) endSoon(printer->status);
    return true;
}

bool listenCommand(Arguments arguments) {
    if (arguments.size() != 1) return false;
    if (MessagePrinter* printer = printerFor(arguments[0])) {
        printer->listen();
        tell("listening");
    }
    return true;
}

bool pushesCommand(const Arguments& arguments) {
    Program::current().publish<PushPrinter>(std::make_shared<PushPrinter>(arguments));
    tell("listening");
    return true;
}
