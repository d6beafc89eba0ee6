#include "Cardstage/kit/CSGDeviceInfo.h"

#include <algorithm>

#include "Cardstage/kit/CSGLocalized.h"
#include "Cardstage/kit/CSGViewExtensions.h"
#include "Cardstage/kit/KitLog.h"
#include "platform/queues/Program.h"
#include "platform/queues/Semaphore.h"
#include "platform/values/Text.h"
#include "vuvidir/SFDeviceModel.h"

namespace {

using namespace CSGBluetoothDeviceInfoFlags;

constexpr std::uint32_t budlet = 0x6012, budletAlias = 0x601F, budletWithCaseLight = 0x10000,
                        productWithOwnTexts = 0x601B;
constexpr std::uint32_t blackSpeaker = 1;
constexpr const char* unsupportedImage = "UnsupportedAccessory.png";
constexpr Duration assetRequestLimit = 3s, assetWaitLimit = 5s;

struct Accessory {
    std::uint32_t productID;
    const char *nameKey, *image, *smallImage;
};
constexpr Accessory accessories[] = {
    {0x6013, "VORTANE_WIRELESS", "VortaneWireless-Black-Y613.png", "VortaneWireless-Black-Small-Y613.png"},
    {0x6015, "LIRRA", "Lirra-Black-Y613.png", "Lirra-Black-Small-Y613.png"},
    {0x6016, "CADDELO_WIRELESS", "CaddeloWireless-Black-Y613.png", "CaddeloWireless-Black-Small-Y613.png"},
    {0x6019, "TESSARO_WIRELESS"},
};

std::string describeInfoFlags(std::uint32_t flags) {
    constexpr const char* names[] = {"Pairing", "Small", "Movies", "Roomel", "Lockup",
                                     "Stereo",  "Mixed", "Amber",  "Repair", "Charging"};
    std::vector<std::string> set;
    for (std::size_t bit = 0; bit < std::size(names); ++bit)
        if (flags >> bit & 1) set.push_back(names[bit]);
    return formatText("0x%X < %s >", flags, join(set, " "));
}

std::optional<SFDeviceAssetBundle> waitForAssetBundle(std::uint32_t productID, std::uint32_t colorCode,
                                                      std::uint32_t flags) {
    gLogCategory_CSGCommon.info("Looking up assets for product ID %u, color code %u, %{public}s", productID, colorCode,
                                describeInfoFlags(flags));
    Program& program = Program::current();
    const Semaphore answered;
    const auto found = std::make_shared<std::optional<SFDeviceAssetBundle>>();  // the answer may come after the wait
    const auto handler = [=, &engine = program.engine, start = program.engine.now()](
                             std::optional<SFDeviceAssetBundle> bundle, std::string name, bool isFallback,
                             Error error) {
        const double milliseconds = 1000 * toSeconds(engine.now() - start);
        if (error)
            gLogCategory_CSGCommon.error(
                "### Look up assets for product ID %u (aka %@), color code %u failed after %f ms: %@", productID, name,
                colorCode, milliseconds, error);
        else
            gLogCategory_CSGCommon.info(
                "Found assets for product ID %u (aka %@), color code %u, fallback %{public}s, %f ms", productID, name,
                colorCode, isFallback ? "yes" : "no", milliseconds);
        *found = std::move(bundle);
        answered.signal();
    };
    const SFDeviceAssetManager manager(program.makeQueue("CSGStowcastLookup"));
    manager.getAssetBundleForDeviceQuery(flags & Roomel
                                             ? SFDeviceAssetQuery::withRoomelColor(colorCode)
                                             : SFDeviceAssetQuery::withBluetoothProductIdentifier(productID, colorCode),
                                         {handler, assetRequestLimit});
    if (answered.wait(assetWaitLimit)) return *found;
    gLogCategory_CSGCommon.error("### Get Stowcast timeout (%ld)", posix::timedOut);
    return {};
}

// Fills in what one product shows.
class ProductLookUp {
public:
    ProductLookUp(std::uint32_t productID, std::uint32_t colorCode, std::uint32_t flags, CSGBluetoothDeviceUIInfo& info)
        : productID_(productID), colorCode_(colorCode), flags_(flags), info_(info) {}

    void findMovies() const {
        info_.introMoviePath = resource("ProxCard_connect-engage.movie");
        if (flags_ & Roomel) {
            if (info_.introMoviePath.empty()) gLogCategory_CSGCommon.fault("### Roomel intro movie asset missing");
            return;
        }
        const std::uint32_t charges = productID_ == productWithOwnTexts   ? Charging
                                      : productID_ == budletWithCaseLight ? Amber
                                                                          : 0u;
        info_.loopMoviePath = resource(!charges           ? "ProxCard_loop.movie"
                                       : flags_ & charges ? "ProxCard_loop-charging.movie"
                                                          : "ProxCard_loop-charged.movie");
        info_.connectLoopMoviePath =
            resource(flags_ & Repair ? "ProxCard_repair-loop.movie" : "ProxCard_connect-loop.movie");
        if (info_.connectLoopMoviePath.empty()) info_.connectLoopMoviePath = info_.loopMoviePath;
    }

    void findImageAndName() const {
        if (flags_ & Roomel) return show(speakerImage(), "ROOMEL");
        if (productID_ == budlet || productID_ == budletWithCaseLight) return show(caseImage(), "BUDLET");

        const Accessory* known = std::ranges::find(accessories, productID_, &Accessory::productID);
        const Accessory accessory = known == std::end(accessories) ? Accessory{0, "AUDIO_ACCESSORY"} : *known;
        if (accessory.image) return show(flags_ & Small ? accessory.smallImage : accessory.image, accessory.nameKey);
        show(unsupportedImage, accessory.nameKey);
        info_.tintColor = ui::Color::quiet;
        if (productID_ != productWithOwnTexts) return;

        const auto bundle = ui::Bundle::named("com.velmar.Vuvidir");
        const std::string table = formatText("Localizable-PID_%d", productID_);
        info_.productName = CSGLocalizedStringEx(*bundle, table, formatText("PRODUCT_NAME_PID_%d", productID_));
        info_.repairInstructions =
            CSGLocalizedStringEx(*bundle, table, formatText("REPAIR_INSTRUCTIONS_PID_%d", productID_));
    }

private:
    void show(std::string imageName, std::string_view nameKey) const {
        info_.imageName = std::move(imageName);
        info_.productName = CSGLocalizedString(nameKey);
    }

    std::string resource(std::string_view name) const {
        return info_.assetBundle ? info_.assetBundle->pathForResource(name).value_or(Path()).native() : "";
    }

    static std::string atScale(std::string_view stem) { return formatText("%s@%dx.png", stem, CSGMainScreenScale); }

    std::string caseImage() const {
        if (flags_ & Pairing) return "Budling-Case-Open-Y613.png";
        const std::string path = resource(atScale(productID_ == budlet ? "ProxCard_case-closed"
                                                  : flags_ & Amber     ? "ProxCard_case-closed-charging"
                                                                       : "ProxCard_case-closed-charged"));
        return path.empty() ? "Budling-Case-Closed-Y613.png" : path;
    }

    std::string speakerResource(const std::string& name, std::string_view ifMissing) const {
        const std::string path = resource(name);
        if (path.empty()) gLogCategory_CSGCommon.fault(ifMissing, name);
        return path.empty() ? unsupportedImage : path;
    }

    std::string speakerImage() const {
        if (flags_ & Lockup) {
            if (SFDeviceClassCodeGet() == SFDeviceClassTablet)
                return speakerResource("ProxCard_Lockup-Tabrin@2x.png", "### Roomel Tabrin lockup asset missing");
            return speakerResource(
                CSGMainScreenScale == 2 ? "ProxCard_Lockup-PellixQ1@2x.png" : "ProxCard_Lockup-PellixQ2@3x.png",
                "### Roomel Pellix lockup asset missing");
        }
        if (!(flags_ & Stereo)) return speakerResource(atScale("ProxCard_Setup"), "### Roomel setup asset missing");

        const char* size = flags_ & Small ? "Small" : "Large";
        if (flags_ & Mixed) {
            const char* otherColor = colorCode_ == blackSpeaker ? "2" : "1";
            const std::string mixed =
                speakerResource(atScale(formatText("ProxCard_StereoPair-Mixed-CL_%@-%s", otherColor, size)),
                                "### Roomel stereo mixed asset missing: '%@'");
            if (mixed != unsupportedImage) return mixed;
        }
        return speakerResource(atScale(formatText("ProxCard_StereoPair-%s", size)),
                               "### Roomel stereo asset missing: '%@'");
    }

    const std::uint32_t productID_, colorCode_, flags_;
    CSGBluetoothDeviceUIInfo& info_;
};

}  // namespace

ui::Image CSGDeviceImage(std::uint32_t deviceClassCode, std::uint32_t modelCode, std::uint32_t colorCode) {
    constexpr const char* models[] = {"ProxQ9W.png", "ProxPellixVosk.png", "ProxTabrin-K5xx.png"};
    if (modelCode >= 1 && modelCode <= std::size(models)) return ui::Image::named(models[modelCode - 1]);
    switch (deviceClassCode) {
        case SFDeviceClassMediaPlayer: return ui::Image::named("com.velmar.tunixglide-6_256x256.png");
        case SFDeviceClassTablet: return ui::Image::named("ProxTabrinGeneric.png");
        case SFDeviceClassSpeaker:
            return ui::Image::named(colorCode == blackSpeaker ? "Roomel_Setup_Black-R417.png"
                                                              : "Roomel_Setup_White-R417.png");
        case SFDeviceClassComputer: return ui::Image::named("com.velmar.vantorslate-15_256x256.png");
        default: return ui::Image::named("ProxPellixGeneric.png");
    }
}

CSGBluetoothDeviceUIInfo CSGBluetoothDeviceInfoToUIInfoEx(std::uint32_t productID, std::uint32_t colorCode,
                                                          std::uint32_t flags) {
    if (productID == budletAlias) productID = budlet;
    return CSGBluetoothDeviceUIInfoWithBundle(
        productID, colorCode, flags, flags & Movies ? waitForAssetBundle(productID, colorCode, flags) : std::nullopt);
}

CSGBluetoothDeviceUIInfo CSGBluetoothDeviceUIInfoWithBundle(std::uint32_t productID, std::uint32_t colorCode,
                                                            std::uint32_t flags,
                                                            std::optional<SFDeviceAssetBundle> bundle) {
    CSGBluetoothDeviceUIInfo info{.assetBundle = std::move(bundle)};
    const ProductLookUp lookUp(productID, colorCode, flags, info);
    if (info.assetBundle) lookUp.findMovies();
    lookUp.findImageAndName();
    return info;
}
