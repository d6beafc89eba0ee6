#pragma once

#include "platform/passes/WalletPaymentTransaction.h"
#include "platform/ui/View.h"

// A plain picture with the name of a transaction's place. It asks no server.
class WalletTransactionMapView : public ui::View {
public:
    WalletTransactionMapView() : View(make("map")) {}

    void setTransaction(const WalletPaymentTransaction& transaction) const;
};
