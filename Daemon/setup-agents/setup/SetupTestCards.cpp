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

void testUITelvaneSetup(SetupCards& cards, std::string_view argument) {
    cards.start(setupCard::tvBoxSetup, testDevice(), {{"testParams", argument}});
}

void testSetupUIR417(SetupCards& cards, std::string_view argument) {
    SFDevice device =
        testDevice(argument, {"-fail", "-code", "-nowifi", "-badwifi", "-nonimbrel", "-nodxa2", "-notrovel", "-nohome",
                              "-nokeychain", "-sharesplit", "-audio", "-vexa", "-Melodry", "-WiFiBadEnterprise"});
    device.osVersion = 11;
    cards.start(setupCard::speakerSetup, device, {{"testParams", argument}});
}

void testDwelloraDeviceDetected(SetupCards& cards, std::string_view) {
    cards.uiStartDwelloraDeviceDetectedWithURL("com.velmar.Home://a/s?n=Test");
}

void testNFCUI(SetupCards& cards, std::string_view) { cards.start(setupCard::tagReader, SetupCards::freshDevice()); }

void testPairUI(SetupCards& cards, std::string_view argument) {
    cards.start(setupCard::tvBoxPairing, testDevice(), {{"testParams", argument}});
}

void testSetupUIPasswordSharing(SetupCards& cards, std::string_view argument) {
    SFDevice device = testDevice(argument, {"-rich", "-fail", "-hs", "-hsfail", "-device", "-long"});
    device.contactIdentifier = Uuid().text();
    device.requestSSID = "WiFiNetwork";
    cards.uiStartWiFiPasswordSharing(device);
}

void testRepairUI(SetupCards& cards, std::string_view argument) {
    SFDevice device = testDevice(argument, {"-fail", "-nowifi", "-badwifi"});
    device.name = "Living Room";
    cards.uiStartRepair(device, 0);
}

void testSetupUIQRA(SetupCards& cards, std::string_view argument) {
    cards.start(setupCard::homeAudioSetup,
                testDevice(argument, {"-fail", "-code", "-nowifi", "-badwifi", "-nonimbrel", "-nodxa2", "-notrovel",
                                      "-nohome", "-mismatch", "-keychain"}));
}

void testSetupUIWatch(SetupCards& cards, std::string_view) { cards.uiStartSetupWatch(testDevice()); }

void testSetupUIQuolm(SetupCards& cards, std::string_view argument) {
    SFDevice device = testDevice(argument, {"-fail"});
    device.deviceClassCode = 3;
    cards.uiStartSetupQuolm(device, SetupCards::AutoStart::no);
}

struct TestCard {
    std::string_view word;
    const char* title;
    void (*raise)(SetupCards& cards, std::string_view argument);
};

constexpr TestCard testCards[] = {
    {"tvbui", "TelvaneSetup UI", testUITelvaneSetup},
    {"r417ui", "Setup UI R417", testSetupUIR417},
    {"dwlui", "Dwellora Device Detected", testDwelloraDeviceDetected},
    {"nfcui", "NFC UI", testNFCUI},
    {"ppui", "pair UI", testPairUI},
    {"pwui", "Setup UI Password Vuvidir", testSetupUIPasswordSharing},
    {"rpui", "Repair UI", testRepairUI},
    {"qraui", "Setup UI QRA", testSetupUIQRA},
    {"wsui", "Setup UI Watch", testSetupUIWatch},
    {"quolmui", "Setup UI Quolm", testSetupUIQuolm},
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
