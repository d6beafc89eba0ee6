/*
 * Finds a product's picture in its slot, among the built-in drawings or by download. The public
 * methods choose slot and address, and cachedOrDownloaded does the rest. A picture at hand is
 * returned and also passed to the completion with false, before the method returns. Otherwise the
 * method returns an empty image and the completion gets true later on the main queue, with the
 * picture or with nothing.
 */
#include "wallet/ticketra/TKQProductPictures.h"

#include "platform/http/HttpMessage.h"
#include "platform/passes/WalletLog.h"
#include "platform/queues/Program.h"

namespace {

using Assets = WalletPaymentSetupProduct::ImageAssets;

WalletImage atHand(std::shared_ptr<const WalletBitmap> bitmap, const WalletProductPictures::Completion& completion) {
    const WalletImage image{std::move(bitmap), WalletUIScreenScale};
    if (completion) completion(false, image);
    return image;
}

WalletImage imageOf(const WalletFileDownloader::Answer& answer, const std::optional<std::string>& url) {
    // An answer without a status is let through, since a source that is no web server gives none.
    // With a status, only ok counts, even if data came along.
    if (answer.httpStatus && answer.httpStatus != httpStatus::ok) {
        payment_log.notice("Could not download card image from %@ http status %d", url, *answer.httpStatus);
        return {};
    }
    if (!answer.data) payment_log.notice("Failed to download card image from %@ due to %@", url, answer.error);
    const WalletImage image = answer.data ? WalletImage::withData(*answer.data, WalletUIScreenScale) : WalletImage();
    if (!image) payment_log.notice("Could not parse card image from %@", url);
    return image;
}

}  // namespace

WalletImage TKQProductPictures::digitalCardCachedImage(const Product& product, Completion completion) {
    return cachedOrDownloaded(product, &Assets::digitalCardImage, product->imageAssetURLs.digitalCardImageUrl,
                              completion);
}

WalletImage TKQProductPictures::logoCachedImage(const Product& product, Completion completion) {
    return cachedOrDownloaded(product, &Assets::logoImage, product->imageAssetURLs.logoImageUrl, completion);
}

WalletImage TKQProductPictures::plasticCardCachedImage(const Product& product, Completion completion) {
    // Looked at first, so that a filled slot needs no metadata and logs no complaint about missing
    // addresses.
    if (const auto& cached = product->imageAssets.plasticCardImage) return atHand(cached, completion);
    const auto metadata = product->provisioningMethodMetadataForType(WalletPaymentProvisioningMethodReaderMode);
    return cachedOrDownloaded(product, &Assets::plasticCardImage,
                              getCardImageUrlFromMetadata(metadata, WalletScreenScale), completion);
}

WalletImage TKQProductPictures::thumbnailCachedImageForSize(const Product& product, double, Completion completion) {
    // A reference into the product, so the built-in drawings assigned below stay in the slot until
    // resetCache. The size asked for plays no part.
    auto& thumbnail = product->imageAssets.thumbnailImage;
    const URL& url = product->imageAssetURLs.thumbnailImageUrl;
    // For the card feature the built-in drawing wins even over an address. The call then goes on
    // to the end, where the slot is found filled.
    if (!thumbnail && product->configuration.featureIdentifier == WalletPaymentSetupProduct::cardFeature)
        thumbnail = WalletUIImageNamed("CardTypePicker-Credit").bitmap;
    // A transit card gets its drawing only for want of an address; with one, the picture is
    // downloaded.
    if (!thumbnail && product->isTransitCard() && !url)
        return atHand(thumbnail = WalletUIImageNamed("TransitCard").bitmap, completion);
    return cachedOrDownloaded(product, &Assets::thumbnailImage, url, completion);
}

std::optional<std::string> TKQProductPictures::getCardImageUrlFromMetadata(
    const WalletProvisioningMethodMetadata& metadata, double scale) {
    const Array images =
        metadata.readerModeResources.get(WalletPaymentProvisioningMethodReaderModeAnimationKey, Dictionary())
            .get("plasticCardImages", Array());
    if (images.empty()) {
        payment_log.notice("Malformed reader mode resources - missing card image urls");
        return {};
    }
    // Only the first entry counts. Scales up to 2 take "2x" and anything above takes "3x", so 2.5
    // gives "3x". An entry without that key yields no address and no log line.
    return images[0].to<Dictionary>().value_or(Dictionary()).at(scale > 2 ? "3x" : "2x").to<std::string>();
}

WalletImage TKQProductPictures::cachedOrDownloaded(const Product& product, Slot slot, const URL& url,
                                                   const Completion& completion) {
    if (const auto& cached = product->imageAssets.*slot) return atHand(cached, completion);
    // The product is held weakly, so a slow download does not keep it alive. The completion is
    // called even if the product is gone.
    commonCachedImageFromURL(url, [owner = std::weak_ptr(product), slot, completion](const WalletImage& image) {
        // A failed download leaves the slot empty, so the next request tries again.
        if (const Product still = owner.lock(); still && image) still->imageAssets.*slot = image.bitmap;
        if (completion) completion(true, image);
    });
    return {};
}

void TKQProductPictures::commonCachedImageFromURL(const URL& url, std::function<void(WalletImage)> completion) {
    downloader_->downloadFromUrl(
        url, [url, completion, queue = Program::current().mainQueue](WalletFileDownloader::Answer answer) {
            // The downloader may answer on another queue, so decoding, filling the slot and
            // completing all move to the main queue. The callbacks do not capture this object.
            queue->async([url, completion, answer = std::move(answer)] { completion(imageOf(answer, url)); });
        });
}
