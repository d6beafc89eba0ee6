/*
 * Shows one name as the text of its label: that of the first place with a location among merchant,
 * end station and start station.
 */
#include "platform/walletui/WalletTransactionMapView.h"

#include "platform/walletui/WalletFormats.h"

void WalletTransactionMapView::setTransaction(const WalletPaymentTransaction& transaction) const {
    std::string name;
    for (const WalletPlace* place : {&transaction.merchantPlace, &transaction.endStation, &transaction.startStation})
        if (place->location && name.empty()) name = place->name.empty() ? place->postalAddress : place->name;
    as<ui::Label>().setText(WalletPlainText(name, 60));
}
