#pragma once

#include "platform/walletui/WalletFileDownloader.h"
#include "platform/walletui/WalletPaymentSetupProduct.h"

// Serves a product's pictures from the product's own slots, and downloads one whose slot is empty. Nothing is written
// to disk. A download that fails completes without an image. Belongs to the main queue.
class TKQProductPictures final : public WalletProductPictures {
public:
    explicit TKQProductPictures(std::shared_ptr<WalletFileDownloader> downloader)
        : downloader_(std::move(downloader)) {}

    WalletImage digitalCardCachedImage(const Product& product, Completion completion) override;
    WalletImage plasticCardCachedImage(const Product& product, Completion completion) override;
    WalletImage thumbnailCachedImageForSize(const Product& product, double size, Completion completion) override;
    WalletImage logoCachedImage(const Product& product, Completion completion) override;
    void resetCache(const Product& product) override { product->imageAssets = {}; }

    static std::optional<std::string> getCardImageUrlFromMetadata(const WalletProvisioningMethodMetadata& metadata,
                                                                  double scale);

private:
    using Slot = std::shared_ptr<const WalletBitmap> WalletPaymentSetupProduct::ImageAssets::*;
    using URL = std::optional<std::string>;

    WalletImage cachedOrDownloaded(const Product& product, Slot slot, const URL& url, const Completion& completion);
    void commonCachedImageFromURL(const URL& url, std::function<void(WalletImage)> completion);

    const std::shared_ptr<WalletFileDownloader> downloader_;
};
