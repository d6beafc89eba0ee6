#include "tools/air/things/Headphones.h"

#include "platform/bluetooth/Link.h"
#include "platform/bluetooth/PeripheralPackets.h"
#include "vuvidir/HeadphoneProducts.h"
#include "vuvidir/nearby/AdvertisementFields.h"

namespace things {

namespace {

using bluetooth::PeripheralPacket;

struct Build {
    std::uint8_t senders;
    std::vector<std::string_view> batteries;  // their fields, in the order in which they are typed
    std::uint32_t usualProduct;
    const char *usualCharge, *batteryForm;
};

// Percent, with a minus for a battery that does not charge.
Result<Dictionary> batteryFields(const Build& build, const std::string& text) {
    const Error wrong = cli::misuse(std::string("the battery is given as ") + build.batteryForm +
                                    ", in percent; with a minus it does not charge");
    const std::vector<std::string> levels = split(text, ',');
    if (levels.size() != build.batteries.size()) return wrong;
    Dictionary fields;
    for (std::size_t index = 0; index < levels.size(); ++index) {
        const bool charges = !levels[index].starts_with('-');
        const auto percent = parseNumber<std::uint64_t>(levels[index].substr(charges ? 0 : 1));
        if (!percent || *percent > 100) return wrong;
        fields[build.batteries[index]] = *percent + (charges ? adField::charging : 0);
    }
    return fields;
}

class Headphones final : public Thing {
public:
    struct Options {
        std::uint32_t product = 0;
        std::uint8_t colour = 0;
        bool paired = false, pairedElsewhere = false, mismatched = false, refuses = false;
        Dictionary batteries;
    };

    Headphones(Body& body, Build build, Options options)
        : body_(body), build_(std::move(build)), options_(std::move(options)) {
        body.onLine("open", [this] { return moveLid(Lid::open); });
        body.onLine("close", [this] { return moveLid(Lid::closed); });
        body.onLine("hold", [this] { return holdButton(); });
        body.onLine("battery", [this](const Arguments& words) { return changeBatteries(join(words, "")); });
    }

    Result<void> start() override {
        if (options_.paired) TRY(body_.setting.enterAsPaired(pairedThings()));
        host_ = readFile(hostFile()).valueOr({});
        paired_ = options_.paired || options_.pairedElsewhere || !host_.empty();
        listener_.emplace(body_.queue, bluetooth::peripheralPort, [this](auto link) { accept(std::move(link)); });
        TRY(presence_.start(body_.address, advertisingInterval));
        return moveLid(Lid::open);
    }

private:
    enum class Lid { closed, open };

    Uuid identifierOfBud(std::uint8_t bud) const { return bluetooth::identifierOfPart(body_.identifier, bud); }
    bool needsSetup() const { return !paired_ && !options_.mismatched; }
    Path hostFile() const { return body_.device.folder / "paired"; }

    std::vector<bluetooth::PairedThing> pairedThings() const {
        std::vector<bluetooth::PairedThing> buds;
        for (std::uint8_t bud = 0; bud < build_.senders; ++bud)
            buds.push_back({identifierOfBud(bud), body_.name, body_.address, options_.product, options_.colour});
        return buds;
    }

    Result<void> moveLid(Lid lid) {
        if (std::exchange(lid_, lid) != lid && lid == Lid::open) ++openings_;
        TRY(advertise());
        const char* state = options_.mismatched ? "buds of different pairs"
                            : needsSetup()      ? "waiting to be paired"
                                                : "paired";
        if (build_.senders == 1)
            body_.say(lid == Lid::open ? std::string("switched on, ") + state + "." : "put away.");
        else
            body_.say(lid == Lid::open ? std::string("lid open, ") + state + "." : "lid closed.");
        return {};
    }

    Result<void> holdButton() {
        TRY(storeHost({}));
        paired_ = false;
        return moveLid(Lid::open);
    }

    Result<void> storeHost(Bytes host) {
        TRY(makeFolders(body_.device.folder));
        TRY(replaceFile(hostFile(), host));
        host_ = std::move(host);
        return {};
    }

    void accept(std::unique_ptr<bluetooth::Link> link) {
        link_ = std::move(link);
        link_->setHandlers({.received = [this](const Bytes& packet) { received(PeripheralPacket::decode(packet)); }});
    }

    void received(const PeripheralPacket& request) {
        if (request.step != PeripheralPacket::Step::pair) return;
        const std::string asker = request.name.empty() ? "a device" : withoutControlCharacters(request.name);
        if (!pairWith(Bytes(link_->peer().bytes.begin(), link_->peer().bytes.end()))) {
            link_->send(PeripheralPacket{PeripheralPacket::Step::refused}.encode());
            return body_.say("refused to pair with " + asker + ".");
        }
        link_->send(PeripheralPacket{.step = PeripheralPacket::Step::paired,
                                     .name = body_.name,
                                     .productID = options_.product,
                                     .colorCode = options_.colour,
                                     .senders = build_.senders}
                        .encode());
        body_.say("Paired with " + asker + ".");
    }

    // Its own device may ask again: that one may have missed the answer.
    bool pairWith(const Bytes& host) {
        if (options_.refuses || lid_ == Lid::closed || !(needsSetup() || host == host_) || !storeHost(host))
            return false;
        paired_ = true;
        return !advertise().error();
    }

    Result<void> changeBatteries(const std::string& text) {
        options_.batteries = TRY(batteryFields(build_, text));
        TRY(advertise());
        body_.say("battery " + text + ".");
        return {};
    }

    Result<void> advertise() {
        using namespace headphones;
        Dictionary fields = options_.batteries;
        fields.merge({{"pid", options_.product},
                      {"lc", lid_ == Lid::closed ? 1u : 0u},
                      {"locP", openings_},
                      {"locS", openings_},
                      {"hsStatus", lid_ == Lid::open ? ready | lidOpen : ready},
                      {"paired", needsSetup() ? 0u : 1u},
                      {adField::needsSetup, needsSetup()},
                      {adField::colour, options_.colour},
                      {adField::address, body_.address},
                      {adField::publicAddress, body_.address}});
        if (const SFHeadphoneProduct* product = productWithID(options_.product))
            fields[adField::model] = product->model;
        if (options_.mismatched)
            fields.merge({{"subType", mismatchSubType},
                          {"pid2", options_.product == firstEarbuds ? secondEarbuds : firstEarbuds}});
        for (std::uint8_t bud = 0; bud < build_.senders; ++bud) {
            if (build_.senders == 2) fields[adField::counterpart] = identifierOfBud(bud ^ 1);
            TRY(body_.advertise(bluetooth::Kind::accessory, fields, bud));
        }
        return {};
    }

    Body& body_;
    const Build build_;
    Options options_;
    Lid lid_ = Lid::closed;
    bool paired_ = false;
    Bytes host_;  // the identifier of the device that has paired with it
    bluetooth::Advertiser presence_{body_.queue, bluetooth::Kind::peripheral};
    std::optional<bluetooth::LinkListener> listener_;
    std::unique_ptr<bluetooth::Link> link_;
    // A new run is a new opening to a device that remembers the last.
    std::uint32_t openings_ = static_cast<std::uint16_t>(body_.device.random.number());
};

Made makeWith(Body& body, Arguments& given, Build build) {
    Headphones::Options options{
        .product = TRY(takeNumber(given, "--product", build.usualProduct)),
        .colour = TRY(takeNumber<std::uint8_t>(given, "--colour", 0)),
        .paired = takeFlag(given, "--paired"),
        .pairedElsewhere = takeFlag(given, "--paired-elsewhere"),
        .mismatched = build.senders == 2 && takeFlag(given, "--mismatch"),
        .refuses = takeFlag(given, "--refuse"),
        .batteries = TRY(batteryFields(build, takeOption(given, "--battery").value_or(build.usualCharge)))};
    return std::make_unique<Headphones>(body, std::move(build), std::move(options));
}

}  // namespace

Made makeEarbuds(Body& body, Arguments& options) {
    return makeWith(body, options,
                    {2,
                     {adField::batteryLeft, adField::batteryRight, adField::batteryCase},
                     headphones::firstEarbuds,
                     "80,80,-50",
                     "LEFT,RIGHT,CASE"});
}

Made makeHeadphones(Body& body, Arguments& options) {
    return makeWith(body, options, {1, {adField::battery}, 0x6013, "-80", "one number"});
}

}  // namespace things
