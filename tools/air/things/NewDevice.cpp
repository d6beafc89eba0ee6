#include "tools/air/things/NewDevice.h"

#include "platform/crypto/Digest.h"
#include "platform/log/Log.h"
#include "platform/values/Json.h"
#include "tools/cli/Terminal.h"
#include "vuvidir/Errors.h"
#include "vuvidir/nearby/AdvertisementFields.h"
#include "vuvidir/setup/SetupEvents.h"

namespace things {

namespace {

constexpr int usualCodeLength = 4, phoneCodeLength = 6;
constexpr std::string_view printedCodeLetters = "ACDEFHJKLMNPRTUVWXY34679";  // none that looks like another

// A backup or a sync is only played: it is complete after this many looks, whatever it has said of the time left.
constexpr double looksUntilComplete = 4, playedSeconds = 480;

std::string summaryOf(const setup::Settings& settings) {
    std::vector<std::string> given;
    if (!settings.room.empty()) given.push_back("room " + settings.room + ", home " + settings.home);
    if (!settings.stereo.empty()) given.push_back(settings.stereo + " of a stereo pair");
    given.push_back("network \"" + settings.network + "\"");
    given.push_back(settings.account.empty() ? "no account" : "account " + settings.account);
    return withoutControlCharacters(join(given, ", "));
}

setup::Report::Label labelOf(const Body& body, const Dictionary& advertised) {
    std::vector<std::string> address;
    for (const std::uint8_t byte : ByteView(body.identifier.bytes).last(6)) address.push_back(formatText("%02x", byte));
    return {upperAscii(toHex(body.address)), advertised.get(adField::model, ""), join(address, ":")};
}

}  // namespace

NewDevice::NewDevice(Body& body, Options options)
    : body_(body),
      options_(std::move(options)),
      need_(body, options_.need, options_.advertised),
      responder_(options_.kind, body.queue, *this) {
    if (options_.kind == setup::Kind::phone) addPhoneLines();
}

void NewDevice::addPhoneLines() {
    body_.onLine("stop", [this]() -> Result<void> {
        if (!responder_.hasSession()) return cli::misuse("nobody is setting it up");
        responder_.endSession(SFStatusError(kSFStatusPeerCancelled));
        return {};
    });
    body_.onLine("manual", [this]() -> Result<void> {
        if (code_.empty()) return cli::misuse("nobody is asking for its code");
        responder_.askToTypeCode();
        body_.say("wants its code typed.");
        return {};
    });
}

Result<void> NewDevice::start() {
    // A pairing from an earlier life would stand in for the code.
    const bluetooth::PairedThings pairings(body_.device);
    for (const bluetooth::PairedThing& old : pairings.all()) TRY(pairings.remove(old.identifier));

    body_.serveSessions();
    SFService& service = responder_.service;
    service.showPINHandler = [this](const std::string& code) {
        code_ = code;
        if (options_.code == Code::digits || options_.code == Code::printed) body_.say("shows the code " + code + ".");
    };
    service.hidePINHandler = [this] { code_.clear(); };
    service.setPINPolicy(codePolicy());
    service.activateWithCompletion([this](const Error& failure) {
        if (const Error error = failure ? failure : need_.renew().error()) Terminal::current()->fail(error);
    });
    return {};
}

SFPINPolicy NewDevice::codePolicy() const {
    SFPINPolicy policy{.digits = options_.kind == setup::Kind::phone ? phoneCodeLength : usualCodeLength};
    if (options_.offersScan) policy.promptFlags = SFPINFlagScan;
    if (options_.code == Code::spoken) policy.promptFlags = SFPINFlagSpoken;
    if (options_.code == Code::audio) policy.promptFlags = SFPINFlagAudio | SFPINFlagSpoken;
    while (options_.code == Code::printed && policy.pin.size() < usualCodeLength)
        policy.pin += printedCodeLetters[body_.device.random.below(printedCodeLetters.size())];
    return policy;
}

Result<void> NewDevice::admit(const SFSessionInfo&) {
    lastEvent_ = 0;
    return need_.stage() == Need::Stage::met ? SFStatusError(kSFStatusWrongState) : Error();
}

Result<setup::Report> NewDevice::takeStep(std::uint32_t event) {
    if (options_.failure != 0 && event == options_.failsAt) return SFStatusError(options_.failure);
    repetitions_ = std::exchange(lastEvent_, event) == event ? repetitions_ + 1 : 0;
    setup::Report report{.label = labelOf(body_, options_.advertised),
                         .name = body_.name,
                         .guid = toHex(sha256(body_.identifier.text())).substr(0, 40),
                         .colour = options_.advertised.get(adField::colour, std::uint8_t{0}),
                         .lacksPeerToPeer = options_.lacksPeerToPeer,
                         .migrates = options_.migrates};
    if (options_.kind == setup::Kind::speaker) report.greeting = "Here are a few things that I can do for you.";
    if (event == SFSetupEventBackupProgress || event == SFSetupEventSyncProgress) {
        report.progress = std::min(repetitions_ / looksUntilComplete, 1.0);
        report.remainingSeconds = repetitions_ == 0 ? -1 : playedSeconds * (1 - report.progress);
    }
    return report;
}

Result<void> NewDevice::keep(const setup::Settings& settings, const setup::Responder::Files& files) {
    if (options_.failure != 0) return SFStatusError(options_.failure);
    TRY(store(settings, files));
    for (const auto& [name, content] : files) body_.say(formatText("got the file %s, %d bytes.", name, content.size()));
    body_.say("is set up: " + summaryOf(settings) + ".");
    need_.setStage(Need::Stage::met);
    return {};
}

// Each setup has a new folder for its files, so that one that fails here takes nothing from the one before.
Result<void> NewDevice::store(const setup::Settings& settings, const setup::Responder::Files& files) const {
    const Path folder = body_.device.folder / "migrated" / body_.device.random.uuid().text();
    const auto write = [&]() -> Result<void> {
        Array paths;
        for (const auto& [name, content] : files) {
            TRY(makeFolders(folder));
            TRY(replaceFile(folder / name, content));
            paths.push_back((folder / name).native());
        }
        Dictionary all = recordFields::encode(settings);
        all["files"] = paths;
        return options_.saveFile ? replaceFile(*options_.saveFile, asBytes(json::write(all) + "\n")) : Result<void>();
    };
    const Result<void> written = write();
    std::error_code ignored;
    if (!written) remove_all(folder, ignored);
    return written;
}

void NewDevice::speakCode() {
    if (!code_.empty() && (options_.code == Code::spoken || options_.code == Code::audio))
        body_.say("says the code " + code_ + ".");
}

void NewDevice::receivedAppEvent(const Dictionary& event) {
    body_.say("hears " + withoutControlCharacters(json::write(event)) + ".");
}

void NewDevice::secured() {
    need_.setStage(Need::Stage::beingMet);
    body_.say("is being set up.");
}

void NewDevice::failed(const Error& error) {
    if (need_.stage() == Need::Stage::beingMet) need_.setStage(Need::Stage::open);
    body_.say(error.text == "?" ? formatText("is not set up (%d).", error.code)
                                : formatText("is not set up: %s (%d).", error.text, error.code));
}

}  // namespace things
