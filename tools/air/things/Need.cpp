#include "tools/air/things/Need.h"

#include "vuvidir/nearby/AdvertisementFields.h"

namespace things {

Need::Need(Body& body, std::string what, Dictionary fields)
    : body_(body), what_(std::move(what)), fields_(std::move(fields)) {
    fields_[adField::address] = body.address;
    body.onLine("done", [this] { return end(); });
    body.onLine("again", [this] { return renew(); });
}

bool Need::stands() const { return fields_.get(adField::needsSetup, false); }

Result<void> Need::advertise(bool needs) {
    fields_[adField::needsSetup] = needs;
    TRY(body_.advertise(bluetooth::Kind::action, fields_));
    body_.say(needs ? "needs " + what_ + "." : "needs nothing.");
    return {};
}

}  // namespace things
