#pragma once

#include "platform/passes/WalletAccountService.h"
#include "platform/passes/WalletDecimal.h"
#include "platform/passes/WalletPass.h"
#include "platform/passes/WalletPaymentTransaction.h"

namespace ui {
class Bundle;
}

// The wallet's texts, and its amounts and dates as the user's language has them. All for the main queue.

std::shared_ptr<ui::Bundle> WalletBundle();
std::string WalletLocalizedString(std::string_view key);  // of the pages
std::string WalletLocalizedPaymentString(std::string_view key);
std::string WalletLocalizedPeerPaymentString(std::string_view key);
std::string WalletLocalizedFeatureString(std::string_view key, WalletFeature feature);

// A text as one line that fits on a page: valid, without control characters, and cut with an ellipsis.
std::string WalletPlainText(std::string_view text, std::size_t charactersMax = 200);

std::string WalletCurrentRegion();

std::string formattedStringValue(const WalletCurrencyAmount& amount);  // "$42.00"
std::optional<std::string> WalletFormattedCurrencyStringFromNumber(std::string_view amount,
                                                                   const std::string& currencyCode);
std::string WalletLongDateAndShortTime(Date date);

struct WalletDateComponents {
    int era = 0, year = 0, month = 0, day = 0;
};
// The day, here, of a time such as "2026-12-31T18:00+0100".
std::optional<WalletDateComponents> WalletDateComponentsFromString(std::string_view text);

// Of a transaction. Money that comes in has a plus sign.
std::optional<std::string> formattedBalanceAdjustmentAmount(const WalletPaymentTransaction& transaction);
std::optional<std::string> formattedBalanceAdjustmentSubtotalAmount(const WalletPaymentTransaction& transaction);
// Its stations, else its merchant, else that it was free.
std::optional<std::string> formattedTransitTransactionMessage(const WalletPaymentTransaction& transaction,
                                                              bool suppressesNoChargeAmount);
std::optional<std::string> WalletPaymentTransactionDeclinedReasonLocalizedString(
    WalletPaymentTransaction::DeclinedReason reason);
// Its merchant or its kind, behind a status of declined or refunded.
std::optional<std::string> WalletTransactionSubtitle(const WalletPaymentTransaction& transaction,
                                                     bool suppressesNoChargeAmount);
// Why it was declined, else what the merchant says.
std::optional<std::string> WalletTransactionDescription(const WalletPaymentTransaction& transaction);
