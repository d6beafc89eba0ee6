#include "tools/air/things/SetupThings.h"

#include "tools/air/things/Need.h"
#include "vuvidir/SetupNames.h"
#include "vuvidir/nearby/AdvertisementFields.h"

namespace things {

namespace {

struct Product {
    std::uint8_t action, classCode;
    const char* model;
};

constexpr unsigned newOSVersion = 5;

class NewDevice final : public Thing {
public:
    NewDevice(Body& body, std::string what, Dictionary fields) : need_(body, std::move(what), std::move(fields)) {}

    Result<void> start() override { return need_.renew(); }

private:
    Need need_;
};

Made makeNewDevice(Body& body, Arguments& options, const Product& product) {
    const auto action = TRY(takeNumber(options, "--action", product.action));
    return std::make_unique<NewDevice>(
        body,
        action == product.action ? "to be set up" : std::string("the action ") + SFDeviceActionTypeToString(action),
        Dictionary{{adField::actionType, action},
                   {adField::classCode, product.classCode},
                   {adField::model, product.model},
                   {adField::osVersion, newOSVersion},
                   {adField::colour, TRY(takeNumber<std::uint8_t>(options, "--colour", 0))}});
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
    return makeNewDevice(body, options, {SFDeviceActionR417Setup, 4, "Sonvale1,1"});
}

Made makeHomeAudio(Body& body, Arguments& options) {
    return makeNewDevice(body, options, {SFDeviceActionQRASetup, 4, "HomeAudio1,1"});
}

Made makeNewPhone(Body& body, Arguments& options) {
    return makeNewDevice(body, options, {SFDeviceActionQuolmSetup, 1, "Phone1,1"});
}

Made makeNewTVBox(Body& body, Arguments& options) {
    return makeNewDevice(body, options, {SFDeviceActionTVBSetup, 6, "Telvane1,1"});
}

Made makeNewWatch(Body& body, Arguments&) { return std::make_unique<NewWatch>(body); }

}  // namespace things
