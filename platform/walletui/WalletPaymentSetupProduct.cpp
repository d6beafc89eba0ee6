#include "platform/walletui/WalletPaymentSetupProduct.h"

#include "platform/media/ImageCodec.h"
#include "platform/passes/PaymentFacts.h"
#include "platform/passes/WalletLog.h"
#include "platform/queues/Program.h"
#include "platform/ui/Drawings.h"
#include "platform/walletui/WalletFormats.h"

namespace {
constexpr std::int64_t cardPicturePixelsMax = 16 << 20;
constexpr int cardPictureSideMax = 1024;
}  // namespace

WalletImage WalletImage::withData(ByteView data, double scale) {
    const Result<Image> decoded = decodeImage(data, cardPicturePixelsMax);
    if (!decoded) return {};
    return {std::make_shared<WalletBitmap>(WalletBitmap{scaledToFit(*decoded, cardPictureSideMax)}), scale};
}

ui::Image WalletImage::forPage(double longerSidePoints) const {
    if (!bitmap) return {};
    if (!bitmap->drawing.empty()) return ui::Image::named(bitmap->drawing);
    const Image fitted = scaledToFit(bitmap->pixels, static_cast<int>(longerSidePoints * scale));
    return ui::Image::withData(encodeImage(fitted, ImageFormat::png).valueOr({}));
}

WalletImage WalletUIImageNamed(std::string_view name) {
    if (!ui::Drawings().find(name)) return {};
    return {std::make_shared<WalletBitmap>(WalletBitmap{.drawing = std::string(name)}), WalletUIScreenScale};
}

WalletPaymentSetupProduct::WalletPaymentSetupProduct(const Dictionary& entry)
    : displayName(WalletPlainText(entry.get("name", ""))),
      imageAssetURLs{entry.at("digitalCardImageUrl").to<std::string>(), entry.at("thumbnailImageUrl").to<std::string>(),
                     entry.at("logoImageUrl").to<std::string>()},
      configuration{entry.get("featureIdentifier", std::int64_t{0})},
      provisioningMethods(entry.get("provisioningMethods", Dictionary())) {
    for (const Value& cardType : entry.get("cardTypes", Array()))
        paymentOptions.push_back({cardType.to<std::int64_t>().value_or(0)});
}

WalletProvisioningMethodMetadata WalletPaymentSetupProduct::provisioningMethodMetadataForType(
    std::string_view type) const {
    return {provisioningMethods.get(type, Dictionary())};
}

const std::vector<WalletProductPictures::Product>& WalletProductCatalog::products() {
    Array entries = Facts().get(facts::paymentProducts);
    if (entries == entries_) return products_;
    entries_ = std::move(entries);
    products_.clear();
    for (const Value& entry : entries_)
        if (const auto* fields = entry.as<Dictionary>(); fields && !fields->get("name", "").empty())
            products_.push_back(std::make_shared<WalletPaymentSetupProduct>(*fields));
    return products_;
}

void WalletProductCatalog::updateRegion() {
    const std::string region = WalletCurrentRegion();
    if (std::exchange(region_, region) == region) return;
    wallet_log.info("The region is %{public}s", region);
    if (const auto pictures = Program::current().find<WalletProductPictures>())
        for (const auto& product : products_) pictures->resetCache(product);
}
