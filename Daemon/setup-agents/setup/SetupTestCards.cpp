#include "Daemon/setup-agents/setup/SetupTestCards.h"

#include <algorithm>

#include "Daemon/setup-agents/setup/SDSetupAgent.h"
#include "Daemon/setup-agents/setup/SetupCards.h"
#include "Daemon/setup-agents/setup/SetupLog.h"
#include "vuvidir/Errors.h"

namespace {

// A card plays the outcome that its device's identifier names: ...01 the usual one, and from ...02 on these options.
SFDevice testDevice(std::string_view option = {}, std::initializer_list<std::string_view> options = {}) {
    SFDevice device;
    const auto found = std::ranges::find(options, option);
    device.identifier.bytes.back() =
        static_cast<std::uint8_t>(found == options.end() ? 1 : 2 + found - options.begin());
    return device;
}

void testTVBoxSetup(SetupCards& cards, std::string_view argument) {
    cards.start(setupCard::tvBoxSetup, testDevice(), {{"testParams", argument}});
}

void testSpeakerSetup(SetupCards& cards, std::string_view argument) {
    SFDevice device =
        testDevice(argument, {"-fail", "-code", "-nowifi", "-badwifi", "-nonimbrel", "-nodxa2", "-notrovel", "-nohome",
                              "-nokeychain", "-sharesplit", "-audio", "-vexa", "-Melodry", "-WiFiBadEnterprise"});
    device.osVersion = 11;
    cards.start(setupCard::speakerSetup, device, {{"testParams", argument}});
}

void testHomeAccessory(SetupCards& cards, std::string_view) {
    cards.startHomeAccessory("com.velmar.Home://a/s?n=Test");
}

void testTagReader(SetupCards& cards, std::string_view) {
    cards.start(setupCard::tagReader, SetupCards::freshDevice());
}

void testTVBoxPairing(SetupCards& cards, std::string_view argument) {
    cards.start(setupCard::tvBoxPairing, testDevice(), {{"testParams", argument}});
}

void testPasswordSharing(SetupCards& cards, std::string_view argument) {
    SFDevice device = testDevice(argument, {"-rich", "-fail", "-hs", "-hsfail", "-device", "-long"});
    device.contactIdentifier = Uuid().text();
    device.requestSSID = "WiFiNetwork";
    cards.startWiFiPasswordSharing(device);
}

void testRepair(SetupCards& cards, std::string_view argument) {
    SFDevice device = testDevice(argument, {"-fail", "-nowifi", "-badwifi"});
    device.name = "Living Room";
    cards.startRepair(device, 0);
}

void testHomeAudioSetup(SetupCards& cards, std::string_view argument) {
    cards.start(setupCard::homeAudioSetup,
                testDevice(argument, {"-fail", "-code", "-nowifi", "-badwifi", "-nonimbrel", "-nodxa2", "-notrovel",
                                      "-nohome", "-mismatch", "-keychain"}));
}

void testWatchSetup(SetupCards& cards, std::string_view) { cards.startWatchSetup(testDevice()); }

void testPhoneSetup(SetupCards& cards, std::string_view argument) {
    SFDevice device = testDevice(argument, {"-fail"});
    device.deviceClassCode = 3;
    cards.startPhoneSetup(device, SetupCards::AutoStart::no);
}

struct TestCard {
    std::string_view word;
    const char* title;
    void (*raise)(SetupCards& cards, std::string_view argument);
};

constexpr TestCard testCards[] = {
    {"tvbui", "TelvaneSetup UI", testTVBoxSetup},
    {"r417ui", "Setup UI R417", testSpeakerSetup},
    {"dwlui", "Dwellora Device Detected", testHomeAccessory},
    {"nfcui", "NFC UI", testTagReader},
    {"ppui", "pair UI", testTVBoxPairing},
    {"pwui", "Setup UI Password Vuvidir", testPasswordSharing},
    {"rpui", "Repair UI", testRepair},
    {"qraui", "Setup UI QRA", testHomeAudioSetup},
    {"wsui", "Setup UI Watch", testWatchSetup},
    {"quolmui", "Setup UI Quolm", testPhoneSetup},
};

Error testDevicePicker(std::string_view argument) {
    Error outcome;
    SDSetupAgent::sharedSetupAgent()->showDevicePickerWithInfo({{"debugParams", argument}},
                                                               [&](const Error& error) { outcome = error; });
    return outcome;
}

}  // namespace

void addSetupTestWords(CoreRegistry& registry) {
    using Case = DiagnosticWord::Case;
    for (const TestCard& card : testCards)
        registry.diagnosticWords.push_back({card.word, Case::matters, [&card](std::string_view argument) {
                                                setupLog.warning("Testing %{public}s (%@)", card.title, argument);
                                                card.raise(SDSetupAgent::sharedSetupAgent()->cards(), argument);
                                                return Error();
                                            }});
    registry.diagnosticWords.push_back({"dpick", Case::matters, testDevicePicker});

    // This device shows no PIN, so there is nothing to test.
    registry.diagnosticWords.push_back({"pinshow", Case::matters, [](std::string_view) { return Error(); }});
    registry.diagnosticWords.push_back({"pinhide", Case::ignored, [](std::string_view rest) {
                                            return rest.empty() ? Error() : SFStatusError(kSFStatusUnsupported);
                                        }});
}
