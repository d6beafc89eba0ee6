#pragma once

#include "platform/media/Image.h"
#include "platform/ui/Style.h"
#include "platform/values/Value.h"

inline constexpr double WalletScreenScale = 2, WalletUIScreenScale = WalletScreenScale;
inline constexpr const char* WalletPaymentProvisioningMethodReaderMode = "readerMode";
inline constexpr const char* WalletPaymentProvisioningMethodReaderModeAnimationKey = "animation";

// Pixels, or a drawing of our own by its name.
struct WalletBitmap {
    Image pixels;
    std::string drawing;
};

// A bitmap at a scale, upright. Without one it is no image.
struct WalletImage {
    static WalletImage withData(ByteView data, double scale);  // safe for a stranger's

    explicit operator bool() const { return bitmap != nullptr; }
    ui::Image forPage(double longerSidePoints) const;  // with no more pixels than that size shows

    std::shared_ptr<const WalletBitmap> bitmap;
    double scale = 1;
};

WalletImage WalletUIImageNamed(std::string_view name);

struct WalletProvisioningMethodMetadata {
    Dictionary readerModeResources;
};

// A card that can be added: one entry of the fact `payment-products`. Lives in a shared_ptr, on the main queue.
struct WalletPaymentSetupProduct {
    static constexpr std::int64_t cardFeature = 2, transitCardType = 103;

    struct ImageAssets {
        std::shared_ptr<const WalletBitmap> digitalCardImage, plasticCardImage, thumbnailImage, logoImage;
    };
    struct ImageAssetURLs {
        std::optional<std::string> digitalCardImageUrl, thumbnailImageUrl, logoImageUrl;
    };
    struct Configuration {
        std::int64_t featureIdentifier = 0;
    };
    struct PaymentOption {
        std::int64_t cardType = 0;
    };

    explicit WalletPaymentSetupProduct(const Dictionary& entry);

    WalletProvisioningMethodMetadata provisioningMethodMetadataForType(std::string_view type) const;
    bool isTransitCard() const { return !paymentOptions.empty() && paymentOptions[0].cardType == transitCardType; }

    std::string displayName;
    ImageAssets imageAssets;
    ImageAssetURLs imageAssetURLs;
    Configuration configuration;
    std::vector<PaymentOption> paymentOptions;
    Dictionary provisioningMethods;
};

// Where payment setup gets the pictures of its products. The app publishes one in its Program; without one there are no
// pictures. Each call answers a picture that is at hand, and in any case completes once, which may be before it
// returns. Belongs to the main queue.
struct WalletProductPictures {
    using Product = std::shared_ptr<WalletPaymentSetupProduct>;
    using Completion = std::function<void(bool cameByDownload, WalletImage image)>;

    virtual ~WalletProductPictures() = default;
    virtual WalletImage digitalCardCachedImage(const Product& product, Completion completion) = 0;
    virtual WalletImage plasticCardCachedImage(const Product& product, Completion completion) = 0;
    virtual WalletImage thumbnailCachedImageForSize(const Product& product, double size, Completion completion) = 0;
    virtual WalletImage logoCachedImage(const Product& product, Completion completion) = 0;
    virtual void resetCache(const Product& product) = 0;
};

// The products on offer. They stay the same objects, with their pictures, for as long as the fact does. Main queue.
class WalletProductCatalog {
public:
    const std::vector<WalletProductPictures::Product>& products();
    void updateRegion();  // pictures differ from country to country

private:
    Array entries_;
    std::vector<WalletProductPictures::Product> products_;
    std::string region_;
};
