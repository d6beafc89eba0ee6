/*
 * Provides the apps that offer, scan and join in handover tests, and the helpers that set up
 * devices and look into their daemons. An app makes its calls inside its own test program, and its
 * callbacks write to state shared with the test. Calls let the world settle before they return, so
 * prompt answers can be read at once, and later ones appear as the test advances time. The Wi-Fi
 * helpers instead start a program for one call and wait for its answer.
 */
#include "tests/handover/HandoverWorld.h"

#include "Daemon/core/TestConveyd.h"
#include "Daemon/kinhop/KinhopRows.h"
#include "Daemon/kinhop/SDActivityPayloadManager.h"
#include "Daemon/kinhop/hotspot/HotspotRows.h"
#include "platform/power/PowerAssertions.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/values/Text.h"
#include "platform/wifi/NetworkKey.h"

struct OfferingApp::Delegate final : SFActivityAdvertiserClient {
    void activityPayloadForAdvertisementPayload(Bytes wanted, std::optional<std::string> command,
                                                std::optional<SFPeerDevice>, PayloadReply reply) override {
        // The request carries the padded form, so it is compared with the padded text. Whoever
        // asks for an outdated offer gets "app 7".
        if (wanted != bytesOf(text)) return reply.fail({"app", 7});
        // The answer is the unpadded text with the command behind it: "abc" asked with the command
        // "x" gives "abcx".
        reply(Uuid{{1}}, toBytes(text + command.value_or("")), {});
    }
    void didSendPayloadForActivityIdentifier(std::optional<Uuid> activity, std::optional<SFPeerDevice> device,
                                             Error error) override {
        // Reads "Desk has it" or "Desk: 60", with "?" for an unknown device. Without an activity
        // nothing is noted.
        if (activity)
            reports.push_back((device ? device->name : "?") + (error ? ": " + std::to_string(error.code) : " has it"));
    }

    std::string text;
    Texts reports;
};

OfferingApp::OfferingApp(TestDevice& device) : program(device.client()), delegate_(std::make_shared<Delegate>()) {
    program.run([&] { advertiser_ = program.keep(std::make_unique<SFActivityAdvertiser>(delegate_)).get(); });
    device.world.settle();
}

// Fills up with blanks, or cuts, to the fixed payload size in bytes. The scanner trims the blanks
// again, so a longer text, or one that ends in a blank, is not heard as it was offered.
Bytes OfferingApp::bytesOf(std::string text) {
    text.resize(SFActivityAdvertisementPayloadSize, ' ');
    return toBytes(text);
}

void OfferingApp::offer(const std::string& text, const Dictionary& options) {
    // Set before advertising, because requests are answered from this text. An empty one
    // advertises no payload.
    delegate_->text = text;
    program.run([&] {
        advertiser_->advertiseAdvertisementPayload(text.empty() ? std::nullopt : std::optional(bytesOf(text)), options);
    });
    program.device.world.settle();
}

const std::string& OfferingApp::text() const { return delegate_->text; }
Texts& OfferingApp::reports() const { return delegate_->reports; }

struct ScanningApp::Delegate final : SFKinvaleScannerClient {
    void foundDeviceWithDevice(SFPeerDevice device) override { news.push_back("found " + device.name); }
    void lostDeviceWithDevice(SFPeerDevice device) override {
        news.push_back("lost " + device.name);
        // A lost device counts as never heard, although news still tells what it said.
        heard.erase(device.name);
    }
    void receivedAdvertisement(SFActivityAdvertisement advertisement) override {
        const std::string text(trimmed(asText(advertisement.advertisementPayload.value_or(Bytes()))));
        news.push_back(advertisement.device.name + ": " + (heard[advertisement.device.name] = text));
    }

    Texts news;
    std::map<std::string, std::string> heard;
};

ScanningApp::ScanningApp(TestDevice& device, std::uint64_t types)
    : program(device.client()), delegate_(std::make_shared<Delegate>()) {
    program.run([&] {
        scanner_ = program.keep(std::make_unique<SFActivityScanner>(delegate_)).get();
        scanner_->interruptionHandler = [heard = delegate_] { heard->heard.clear(); };  // a new conveyd knows none
        scanner_->scanForTypes(types);
    });
    device.world.settle();
}

// Empties the list, so each call returns only what came since the last.
Texts ScanningApp::news() const { return std::exchange(delegate_->news, {}); }

// Empty for a device that was never heard, was lost, or advertises no text.
std::string ScanningApp::lastHeardOf(const TestDevice& device) const { return delegate_->heard[device.name]; }

// The list may still be empty on return and is filled once the answer or the timeout comes. Errors
// appear as domain and code, such as "app 7", and payloads as their text.
std::shared_ptr<Texts> ScanningApp::request(const TestDevice& from, const std::string& text,
                                            std::int64_t timeoutSeconds, std::optional<std::string> command) {
    const auto answers = std::make_shared<Texts>();
    const auto answered = [answers](const std::optional<Bytes>& payload, const Error& error) {
        answers->push_back(error ? error.domain + " " + std::to_string(error.code)
                                 : std::string(asText(payload.value_or(Bytes()))));
    };
    program.run([&] {
        scanner_->activityPayloadFromDevice({.uniqueID = TestNeighbourhood::idOf(from)}, OfferingApp::bytesOf(text),
                                            command, timeoutSeconds, answered);
    });
    from.world.settle();
    return answers;
}

namespace {

TestProgram& wifiApp(TestDevice& device) {
    return device.client({.identifier = "com.example.wifi", .entitlements = {{kWiFiControlEntitlement, true}}});
}

}  // namespace

BrowsingApp::BrowsingApp(TestDevice& device) : program(wifiApp(device)) {
    const auto found = [all = lists](const auto& sources) { all->push_back(sources); };
    program.run(
        [&] { session_ = program.keep(std::make_unique<SFRemoteHotspotSession>(found, [](const Error&) {})).get(); });
    device.world.settle();
}

std::shared_ptr<Texts> BrowsingApp::join(const TestDevice& source) {
    return join(TestNeighbourhood::bluetoothIDOf(source).text());
}

std::shared_ptr<Texts> BrowsingApp::join(const std::string& bluetoothID) {
    const auto answers = std::make_shared<Texts>();
    const auto ended = [answers](const Error& error) { answers->push_back(error ? error.description() : "joined"); };
    program.run([&] {
        WiFiControl* control = program.keep(connectToWiFiControl(SFMainQueue())).get();
        // Joining takes two steps: the source hands out name and password, then Wi-Fi joins with
        // the key derived from them. A failure of the first ends the request, so each path reports
        // through the same callback.
        session_->enableHotspotForDevice(
            {.deviceIdentifier = bluetoothID}, [=](const std::optional<SFRemoteHotspotInfo>& info, const Error& error) {
                if (!info) return ended(error);
                control->join(info->name, WPAHashPSK(info->name, info->password).valueOr(""), ended);
            });
    });
    program.device.world.settle();
    return answers;
}

TestDevice& HandoverWorld::addConveyd(const std::string& name, const std::string& account,
                                      const Dictionary& preferences) {
    TestDevice& device = addDevice(name, {.account = account});
    if (!account.empty()) device.setFact(facts::accountAltQSID, "000417-" + account);
    for (const Entry& preference : preferences) device.setPreference(preference.key, preference.value);
    // Facts and preferences are in place before the daemon is installed, so it need not notice
    // them as changes.
    daemons_[name] = &installConveyd(device, {addKinhopRows, addHotspotRows});
    world.settle();
    return device;
}

void HandoverWorld::giveConnection(TestDevice& phone) {
    phone.setFact(facts::cellularStatus, Dictionary{{"Indicator", 7}, {"SignalStrength", 3}});
    phone.setFact(facts::cellularData, true);
    phone.setFact(facts::simStatus, "ready");
}

// Waits up to 60 seconds of the world's time and fails the check without an answer. The callback
// writes to a local variable, so the program is killed before that goes out of scope.
Error HandoverWorld::control(TestDevice& device, const std::function<void(WiFiControl&, kondu::Reply<Error>)>& call) {
    std::optional<Error> answer;
    TestProgram& app = wifiApp(device);
    app.run([&] { call(*app.keep(connectToWiFiControl(SFMainQueue())), [&](Error error) { answer = error; }); });
    CHECK(world.advanceUntil([&] { return answer.has_value(); }, 60s));
    app.kill();
    return *answer;
}

Error HandoverWorld::setSwitch(TestDevice& device, bool on) {
    return control(device, [&](WiFiControl& wifi, auto done) { wifi.setHotspotSwitch(on, done); });
}

WiFiStatus HandoverWorld::wifiStatus(TestDevice& device) {
    WiFiStatus status;
    CHECK(!control(device, [&](WiFiControl& wifi, auto done) {
        wifi.status([&status, done](const WiFiStatus& answer, const Error& error) {
            // Copied before done is called, since done is what ends the wait in control.
            status = answer;
            done(error);
        });
    }));
    return status;
}

std::size_t HandoverWorld::assertionsOf(const TestDevice& device) const {
    return conveydOf(device).run([] { return PowerAssertions::current()->held().size(); });
}

bool HandoverWorld::holdsRecords(const TestDevice& device) const {
    const std::string state =
        conveydOf(device).run([] { return SDActivityPayloadManager::sharedPayloadManager()->state(); });
    // Relies on the wording of the state text: if that changes, this quietly turns false.
    return state.find("Record:") != std::string::npos;
}
