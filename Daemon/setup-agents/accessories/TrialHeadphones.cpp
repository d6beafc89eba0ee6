/*
 * Builds a headphone device from a line of comma-separated words, so that the cards can be shown
 * without hardware. The words are split and normalised once, then choose a product, from which the
 * batteries and model follow, and the fields that real headphones would advertise.
 */
#include "Daemon/setup-agents/accessories/TrialHeadphones.h"

#include <algorithm>

#include "platform/values/Text.h"
#include "vuvidir/HeadphoneProducts.h"
#include "vuvidir/SFTestFlags.h"
#include "vuvidir/nearby/AdvertisementFields.h"

namespace {

constexpr unsigned amberLight = 2;

class TestParameters {
public:
    // The whole text is lowered, values as well as keys, so whatever has() or valueOf() is asked
    // for must be in lower case.
    explicit TestParameters(std::string_view text) : words_(split(lowerAscii(text), ',')) {
        for (std::string& word : words_) word = std::string(trimmed(word));
    }

    bool has(std::string_view word) const { return std::ranges::count(words_, word) > 0; }

    // "pid=1,pid=2" gives "2" for "pid="; without such a word the result is empty.
    std::string valueOf(std::string_view prefix) const {  // of the last word that begins so
        std::string value;
        for (const std::string& word : words_)
            if (word.starts_with(prefix)) value = word.substr(prefix.size());
        return value;
    }

private:
    std::vector<std::string> words_;
};

std::vector<SFBatteryInfo> testBatteries(const SFHeadphoneProduct* product) {
    using Battery = SFBatteryInfo;
    if (product && product->isEarbuds)
        return {{Battery::typeLeft, Battery::charging, 1.0},
                {Battery::typeRight, Battery::charging, 1.0},
                {Battery::typeCase, Battery::charging, 0.88}};
    // An unknown product counts as 0 here and gets the default battery.
    switch (product ? product->productID : 0) {
        case 0x6013: return {{Battery::typeSingle, Battery::charging, 0.82}};
        case 0x6015: return {{Battery::typeSingle, Battery::discharging, 0.12}};
        case 0x6016: return {{Battery::typeSingle, Battery::charging, 0.52}};
        case 0x6019: return {{Battery::typeSingle, Battery::charging, 0.43}};
        default: return {{Battery::typeSingle, Battery::discharging, 0.75}};
    }
}

}  // namespace

TrialHeadphones TrialHeadphones::withParameters(std::string_view text) {
    using namespace headphones;
    const TestParameters parameters(text);
    const std::string codename = parameters.valueOf("model=");
    auto productID = static_cast<std::uint32_t>(SFTestFlagsFromString(parameters.valueOf("pid=")));
    // The first earbuds stand in only when neither a model nor a product ID was given.
    if (codename.empty() && productID == 0) productID = firstEarbuds;
    const SFHeadphoneProduct* product = codename.empty() ? productWithID(productID) : productWithCodename(codename);
    // A given "pid=" stays in the advertisement even when "model=" chooses the product; the
    // product supplies the ID only if none was given.
    if (product && productID == 0) productID = product->productID;

    Dictionary advertised{{"csVs", parameters.has(newerCaseCodename) ? 1u : 0u},
                          {adField::colour, parseNumber<std::uint8_t>(parameters.valueOf("color=")).value_or(0)},
                          {"pid", productID},
                          {adField::address, Bytes(6)}};
    if (parameters.has("amber")) advertised["csLC"] = amberLight;
    if (parameters.has("mismatch")) {
        advertised["subType"] = mismatchSubType;
        // The second ID names the other kind of earbuds; products other than these two get the
        // subtype alone.
        if (productID == firstEarbuds) advertised["pid2"] = secondEarbuds;
        if (productID == secondEarbuds) advertised["pid2"] = firstEarbuds;
    }

    SFDevice device{.bleDevice = {.advertisementFields = std::move(advertised)}, .batteryInfo = testBatteries(product)};
    // The last identifier byte is 1 for "fail" and 0 otherwise; the word leaves no other mark on
    // the device.
    device.identifier.bytes.back() = parameters.has("fail");
    if (product) device.model = product->model;
    return {std::move(device), parameters.has("repair")};
}
