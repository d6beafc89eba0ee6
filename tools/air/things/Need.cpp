#include "tools/air/things/Need.h"

#include "vuvidir/nearby/AdvertisementFields.h"

namespace things {

Need::Need(Body& body, std::string what, Dictionary fields)
    : body_(body), what_(std::move(what)), fields_(std::move(fields)) {
    fields_[adField::address] = body.address;
    body.onLine("done", [this] { return end(); });
    body.onLine("again", [this] { return renew(); });
}

Result<void> Need::advertise(Stage stage) {
    stage_ = stage;
    fields_[adField::needsSetup] = stage == Stage::open;
    return body_.advertise(bluetooth::Kind::action, fields_);
}

Result<void> Need::announce(Stage stage) {
    TRY(advertise(stage));
    body_.say(stage == Stage::open ? "needs " + what_ + "." : "needs nothing.");
    return {};
}

}  // namespace things
