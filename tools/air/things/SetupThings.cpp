#include "tools/air/things/SetupThings.h"

#include "tools/air/things/NewDevice.h"
#include "tools/air/things/ReadyDevice.h"
#include "vuvidir/SetupNames.h"
#include "vuvidir/nearby/AdvertisementFields.h"
#include "vuvidir/setup/Steps.h"

namespace things {

namespace {

struct Product {
    setup::Kind kind;
    std::uint8_t action, classCode;
    const char* model;
};

constexpr Product tvBox{setup::Kind::tvBox, SFDeviceActionTVBSetup, 6, "Telvane1,1"};
constexpr Product speaker{setup::Kind::speaker, SFDeviceActionR417Setup, 4, "Sonvale1,1"};
constexpr Product homeAudio{setup::Kind::homeAudio, SFDeviceActionQRASetup, 4, "HomeAudio1,1"};
constexpr Product phone{setup::Kind::phone, SFDeviceActionQuolmSetup, 1, "Phone1,1"};

constexpr unsigned newOSVersion = 5;
constexpr unsigned speakerOSVersion = 10;  // from which on a speaker's card offers its information panel

Result<Dictionary> takeDescription(Arguments& options, const Product& product) {
    return Dictionary{{adField::classCode, product.classCode},
                      {adField::model, product.model},
                      {adField::osVersion, product.kind == setup::Kind::speaker ? speakerOSVersion : newOSVersion},
                      {adField::colour, TRY(takeNumber<std::uint8_t>(options, "--colour", 0))}};
}

// Those that all new devices take.
Result<NewDevice::Options> takeSetupOptions(Arguments& options, const Product& product) {
    const auto action = TRY(takeNumber(options, "--action", product.action));
    NewDevice::Options taken{.kind = product.kind,
                             .need = action == product.action
                                         ? "to be set up"
                                         : std::string("the action ") + SFDeviceActionTypeToString(action),
                             .advertised = TRY(takeDescription(options, product)),
                             .saveFile = takeOption(options, "--save"),
                             .failure = TRY(takeNumber<std::int32_t>(options, "--fail", 0)),
                             .failsAt = TRY(takeNumber<std::uint32_t>(options, "--at", 0))};
    taken.advertised[adField::actionType] = action;
    if (taken.failsAt != 0 && taken.failure == 0) return cli::misuse("--at needs --fail with a status that is not 0");
    if (taken.failsAt != 0 && setup::phaseOf(product.kind, taken.failsAt) == setup::Phase::none)
        return cli::misuse("its setup has no event " + std::to_string(taken.failsAt));
    return taken;
}

Result<NewDevice::Code> takeCode(Arguments& options) {
    const std::string word = takeOption(options, "--code").value_or("spoken");
    if (word == "spoken") return NewDevice::Code::spoken;
    if (word == "audio") return NewDevice::Code::audio;
    if (word == "printed") return NewDevice::Code::printed;
    return cli::misuse("a code is spoken, audio or printed, not '" + word + "'");
}

Made makeReadyDevice(Body& body, Arguments& options, const Product& product) {
    Dictionary description = TRY(takeDescription(options, product));
    auto ready = std::make_unique<ReadyDevice>(body, std::move(description), takeOption(options, "--save"));
    if (!options.empty()) return cli::misuse("'" + options[0] + "' is nothing for a thing that is ready");
    return ready;
}

// A watch in setup has a type of advertisement of its own, and falls silent when it is paired.
class NewWatch final : public Thing {
public:
    explicit NewWatch(Body& body) : body_(body) {
        body.onLine("again", [this] { return start(); });
        body.onLine("done", [this] {
            body_.stopAdvertising(bluetooth::Kind::watchSetup);
            body_.say("needs nothing.");
            return Result<void>();
        });
    }

    Result<void> start() override {
        TRY(body_.advertise(bluetooth::Kind::watchSetup,
                            {{adField::classCode, 7u}, {adField::osVersion, newOSVersion}}));
        body_.say("needs to be set up.");
        return {};
    }

private:
    Body& body_;
};

}  // namespace

Made makeSpeaker(Body& body, Arguments& options) {
    if (takeFlag(options, "--ready")) return makeReadyDevice(body, options, speaker);
    NewDevice::Options taken = TRY(takeSetupOptions(options, speaker));
    taken.code = TRY(takeCode(options));
    taken.lacksPeerToPeer = takeFlag(options, "--no-peer-to-peer");
    return std::make_unique<NewDevice>(body, std::move(taken));
}

Made makeHomeAudio(Body& body, Arguments& options) {
    return std::make_unique<NewDevice>(body, TRY(takeSetupOptions(options, homeAudio)));
}

Made makeNewPhone(Body& body, Arguments& options) {
    NewDevice::Options taken = TRY(takeSetupOptions(options, phone));
    taken.offersScan = !takeFlag(options, "--no-scan");
    taken.migrates = takeFlag(options, "--migrate");
    return std::make_unique<NewDevice>(body, std::move(taken));
}

Made makeNewTVBox(Body& body, Arguments& options) {
    if (takeFlag(options, "--ready")) return makeReadyDevice(body, options, tvBox);
    return std::make_unique<NewDevice>(body, TRY(takeSetupOptions(options, tvBox)));
}

Made makeNewWatch(Body& body, Arguments&) { return std::make_unique<NewWatch>(body); }

}  // namespace things
