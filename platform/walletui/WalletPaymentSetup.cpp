#include "platform/walletui/WalletPaymentSetup.h"

#include <algorithm>

#include "platform/passes/WalletLink.h"
#include "platform/passes/WalletLog.h"
#include "platform/passes/WalletStore.h"
#include "platform/queues/Program.h"
#include "platform/walletui/WalletFormats.h"
#include "platform/walletui/WalletRows.h"
#include "platform/walletui/WalletViewController.h"

namespace {

using Product = WalletProductPictures::Product;

constexpr std::size_t productsShownMax = 50;
constexpr double thumbnailPoints = 40, cardPicturePoints = 256, smallPicturePoints = 160;

bool isOffered(const WalletPaymentSetupProduct& product, const WalletPaymentSetupRequest& request) {
    const auto& allowed = request.allowedFeatureIdentifiers;
    const auto feature = static_cast<std::uint64_t>(product.configuration.featureIdentifier);
    if (!allowed) return true;
    if (allowed->empty()) return feature == 0;
    return std::ranges::count(*allowed, feature, WalletFeatureIdentifierFromString) > 0;
}

class ProductPage final : public WalletViewController {
public:
    explicit ProductPage(Product product) : WalletViewController("Product"), product_(std::move(product)) {
        setText("titleLabel", product_->displayName);
        page.on("handleAddButton", [this] { add(); });
    }

    void viewWillAppear() override {
        const auto pictures = Program::current().find<WalletProductPictures>();
        if (!pictures) return;
        pictures->digitalCardCachedImage(product_, into("digitalImageView", cardPicturePoints));
        pictures->plasticCardCachedImage(product_, into("plasticImageView", smallPicturePoints));
        pictures->logoCachedImage(product_, into("logoImageView", smallPicturePoints));
    }

private:
    WalletProductPictures::Completion into(const char* outlet, double points) {
        return guard([this, outlet, points](bool, const WalletImage& image) {
            const ui::ImageView view(page, outlet);
            view.setImage(image.forPage(points));
            view.setHidden(!image);
        });
    }

    void add() {
        const auto kind = product_->isTransitCard() ? WalletPass::Kind::transit : WalletPass::Kind::credit;
        const Error error = WalletStore().addPass(product_->displayName, kind).error();
        if (!error) return dismissViewController(ui::Animated::yes);
        payment_log.error("The card was not added: %{public}@", error);
        setText("failureLabel", WalletLocalizedString("PRODUCT_FAILED"));
    }

    const Product product_;
};

class SetupPage final : public WalletViewController {
public:
    SetupPage(const WalletPaymentSetupRequest& request, std::vector<Product> products)
        : WalletViewController("Setup"), products_(std::move(products)) {
        setText("titleLabel", WalletLocalizedString(formatText("SETUP_TITLE_%d", request.mode)));
        setText("infoLabel", WalletLocalizedString(products_.empty() ? "SETUP_NONE" : "SETUP_INFO"));
        std::vector<WalletRow> rows;
        for (const Product& product : products_)
            rows.push_back({.text = product->displayName, .chosen = [this, product] {
                                navigationController()->pushViewController(std::make_shared<ProductPage>(product),
                                                                           ui::Animated::yes);
                            }});
        productRows_.set(std::move(rows));
        showRequest(request);
    }

    void viewWillAppear() override {
        const auto pictures = Program::current().find<WalletProductPictures>();
        if (!pictures || std::exchange(hasAskedForPictures_, true)) return;
        for (std::size_t row = 0; row < products_.size(); ++row)
            pictures->thumbnailCachedImageForSize(products_[row], thumbnailPoints,
                                                  guard([this, row](bool, const WalletImage& image) {
                                                      productRows_.setImage(row, image.forPage(thumbnailPoints));
                                                  }));
    }

private:
    void showRequest(const WalletPaymentSetupRequest& request) {
        std::vector<WalletRow> rows;
        const auto add = [&](const std::optional<std::string>& value, const char* key) {
            if (value) rows.push_back(WalletRow::ofValue(WalletLocalizedString(key), *value));
        };
        add(request.paymentNetwork, "LABEL_NETWORK");
        add(request.transitNetworkIdentifier, "LABEL_TRANSIT_NETWORK");
        for (const std::string& feature : request.allowedFeatureIdentifiers.value_or(std::set<std::string>()))
            add(feature, "LABEL_FEATURE");
        add(request.referrerIdentifier, "LABEL_REFERRER");
        requestRows_.set(std::move(rows));
    }

    const std::vector<Product> products_;
    WalletRows productRows_{page, "productRows"}, requestRows_{page, "requestRows"};
    bool hasAskedForPictures_ = false;
};

}  // namespace

std::shared_ptr<WalletPaymentSetupNavigationController> WalletPaymentSetupNavigationController::make(
    const WalletPaymentSetupRequest& request, std::vector<Product> products) {
    std::erase_if(products, [&](const Product& product) { return !isOffered(*product, request); });
    products.resize(std::min(products.size(), productsShownMax));
    const auto navigation = std::make_shared<WalletPaymentSetupNavigationController>();
    navigation->modalPresentationStyle = ui::ModalPresentationStyle::formSheet;
    navigation->pushViewController(std::make_shared<SetupPage>(request, std::move(products)), ui::Animated::no);
    return navigation;
}
