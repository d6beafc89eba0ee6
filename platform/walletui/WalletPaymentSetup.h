#pragma once

#include <set>

#include "platform/ui/NavigationController.h"
#include "platform/walletui/WalletPaymentSetupProduct.h"

struct WalletPaymentSetupRequest {
    enum class Mode { standard = 0, cardOnFile = 2, selectProduct = 3, feature = 4 };

    Mode mode = Mode::standard;
    std::optional<std::string> referrerIdentifier, paymentNetwork, transitNetworkIdentifier;
    // Nothing: all products. An empty set: those that belong to no feature.
    std::optional<std::set<std::string>> allowedFeatureIdentifiers;
};

// The list of products, and behind each the page on which a tap adds it as a payment pass.
class WalletPaymentSetupNavigationController final : public ui::NavigationController {
public:
    static std::shared_ptr<WalletPaymentSetupNavigationController> make(
        const WalletPaymentSetupRequest& request, std::vector<WalletProductPictures::Product> products);
};
