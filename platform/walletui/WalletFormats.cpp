/*
 * Makes the texts that the wallet's pages show: looked-up strings, amounts, dates and the lines
 * that describe a transaction. The strings come from one shared bundle, and ICU formats amounts
 * and dates in the user's language. Station names, merchant names and descriptions go through
 * WalletPlainText before they are shown. Functions that return an optional give nothing when there
 * is nothing to say, and those for transactions build on that to fall back from one source to the
 * next.
 */
#include "platform/walletui/WalletFormats.h"

#include <unicode/calendar.h>
#include <unicode/numberformatter.h>
#include <unicode/smpdtfmt.h>

#include "platform/log/Log.h"
#include "platform/queues/Program.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/ui/Bundle.h"
#include "platform/values/Text.h"

namespace {

using Transaction = WalletPaymentTransaction;

struct SharedWalletBundle {
    const std::shared_ptr<ui::Bundle> bundle = ui::Bundle::named("wallet");
};

icu::Locale usersLocale() { return icu::Locale(Facts().get(facts::language).c_str()); }

std::string utf8Of(const icu::UnicodeString& text) {
    std::string utf8;
    return text.toUTF8String(utf8);
}

std::optional<std::string> textIfAny(const std::string& text) {
    return text.empty() ? std::nullopt : std::optional(WalletPlainText(text));
}

std::optional<std::string> adjustmentText(const Transaction& transaction, const std::string& amount) {
    const auto text = WalletFormattedCurrencyStringFromNumber(amount, transaction.currencyCode);
    // An amount of "5.00" that comes in reads "+$5.00" in US English. One with its own minus sign
    // gets no plus, and one that cannot be formatted stays without a text.
    return text && transaction.bringsMoney() && !amount.starts_with('-') ? "+" + *text : text;
}

std::optional<std::string> merchantOrKind(const Transaction& transaction, bool suppressesNoChargeAmount) {
    switch (transaction.type) {
        case Transaction::Type::transit:
            return formattedTransitTransactionMessage(transaction, suppressesNoChargeAmount);
        case Transaction::Type::topUp: return WalletLocalizedPaymentString("TRANSACTION_TYPE_TOP_UP");
        case Transaction::Type::adjustment: return WalletLocalizedPaymentString("TRANSACTION_TYPE_ADJUSTMENT");
        // Only a withdrawal reaches the switch below, where its second funding source picks the
        // wording; a source not listed there gives nothing.
        case Transaction::Type::withdrawal: break;
        default: return textIfAny(transaction.merchantName);
    }
    switch (transaction.secondaryFundingSourceType) {
        case Transaction::FundingSource::unknown:
            return WalletLocalizedPaymentString("TRANSACTION_TYPE_WITHDRAWAL_GENERIC");
        case Transaction::FundingSource::bankAccount:
            return WalletLocalizedPaymentString("TRANSACTION_TYPE_WITHDRAWAL_BANK_ACCOUNT");
        case Transaction::FundingSource::debitCard:
            return WalletLocalizedPaymentString("TRANSACTION_TYPE_WITHDRAWAL_DEBIT");
    }
    return {};
}

}  // namespace

std::shared_ptr<ui::Bundle> WalletBundle() { return Program::current().shared<SharedWalletBundle>()->bundle; }

std::string WalletLocalizedString(std::string_view key) { return WalletBundle()->localized(key); }
std::string WalletLocalizedPaymentString(std::string_view key) { return WalletBundle()->localized(key, "Payment"); }
std::string WalletLocalizedPeerPaymentString(std::string_view key) {
    return WalletBundle()->localized(key, "PeerPayment");
}

std::string WalletLocalizedFeatureString(std::string_view key, WalletFeature feature) {
    // The feature's number is part of the table's name, so a feature numbered 3 is looked up in
    // "Feature3".
    return WalletBundle()->localized(key, formatText("Feature%d", feature));
}

std::string WalletPlainText(std::string_view text, std::size_t charactersMax) {
    // A character takes at most 4 bytes in UTF-8, so with a limit of 200 the first 804 bytes are
    // enough to tell whether the text is too long, and a huge one is not decoded whole. A
    // character cut in two there lies beyond the limit and goes with the rest.
    std::u32string characters = toCodePoints(text.substr(0, 4 * (charactersMax + 1)));
    // Of 201 characters 199 stay, and the ellipsis makes 200. The limit must be at least 1, or the
    // subtraction wraps round.
    if (characters.size() > charactersMax) characters.replace(charactersMax - 1, characters.npos, U"…");
    return withoutControlCharacters(toUtf8(characters));
}

std::string WalletCurrentRegion() { return Facts().get(facts::country); }

std::string formattedStringValue(const WalletCurrencyAmount& amount) {
    UErrorCode status = U_ZERO_ERROR;
    const std::string number = amount.amount.text();
    const icu::CurrencyUnit currency(icu::StringPiece(amount.currencyCode), status);
    // The number is passed as decimal text, so no digit is lost to binary rounding. ICU calls do
    // nothing once status holds an error, so the one test at the end covers them all.
    const icu::UnicodeString text = icu::number::NumberFormatter::withLocale(usersLocale())
                                        .unit(currency)
                                        .formatDecimal(number, status)
                                        .toString(status);
    return U_SUCCESS(status) ? utf8Of(text) : WalletPlainText(number + " " + amount.currencyCode, 32);
}

std::optional<std::string> WalletFormattedCurrencyStringFromNumber(std::string_view amount,
                                                                   const std::string& currencyCode) {
    const auto money = WalletCurrencyAmountMake(amount, currencyCode);
    return money ? std::optional(formattedStringValue(*money)) : std::nullopt;
}

std::string WalletLongDateAndShortTime(Date date) {
    const std::unique_ptr<icu::DateFormat> format(
        icu::DateFormat::createDateTimeInstance(icu::DateFormat::kLong, icu::DateFormat::kShort, usersLocale()));
    icu::UnicodeString text;
    // ICU counts in milliseconds, the date in seconds.
    return format ? utf8Of(format->format(date.since1970 * 1000, text)) : date.text();
}

std::optional<WalletDateComponents> WalletDateComponentsFromString(std::string_view text) {
    UErrorCode status = U_ZERO_ERROR;
    icu::SimpleDateFormat format(u"yyyy-MM-dd'T'HH:mmZZZ", icu::Locale::getRoot(), status);
    // The user's calendar turns the moment into a day in the local zone: "2026-12-31T18:00+0100"
    // is 17:00 universal time, which in Tokyo is 02:00 on 1 January 2027.
    const std::unique_ptr<icu::Calendar> calendar(icu::Calendar::createInstance(usersLocale(), status));
    if (U_FAILURE(status)) return {};
    // Otherwise a month of 13 would roll over into the next year.
    format.setLenient(false);
    const auto units = icu::UnicodeString::fromUTF8(text);
    icu::ParsePosition read;
    calendar->setTime(format.parse(units, read), status);
    // ICU counts months from 0, hence the + 1.
    const WalletDateComponents components{calendar->get(UCAL_ERA, status), calendar->get(UCAL_YEAR, status),
                                          calendar->get(UCAL_MONTH, status) + 1, calendar->get(UCAL_DATE, status)};
    // The index stays 0 when nothing could be read, and stops short of the end when other text
    // follows; both are refused.
    if (U_FAILURE(status) || read.getIndex() == 0 || read.getIndex() != units.length()) return {};
    return components;
}

std::optional<std::string> formattedBalanceAdjustmentAmount(const Transaction& transaction) {
    return adjustmentText(transaction, transaction.amount);
}

std::optional<std::string> formattedBalanceAdjustmentSubtotalAmount(const Transaction& transaction) {
    return adjustmentText(transaction, transaction.subtotalAmount);
}

std::optional<std::string> formattedTransitTransactionMessage(const Transaction& transaction,
                                                              bool suppressesNoChargeAmount) {
    const auto start = textIfAny(transaction.startStation.name), end = textIfAny(transaction.endStation.name);
    // The names are arguments and not part of the format, so a percent sign in them stays as it
    // is.
    if (start && end) return formatText(WalletLocalizedPaymentString("TRANSIT_FROM_TO"), *start, *end);
    if (start) return formatText(WalletLocalizedPaymentString("TRANSIT_FROM"), *start);
    if (end) return formatText(WalletLocalizedPaymentString("TRANSIT_TO"), *end);
    if (const auto merchant = textIfAny(transaction.merchantName)) return merchant;
    const auto amount = WalletDecimal::parse(transaction.amount);
    // An amount of "2.50" gives nothing, since the message below speaks only of a free ride;
    // "0.00" gets it unless it is suppressed.
    if (suppressesNoChargeAmount || (amount && !amount->isZero())) return {};
    return WalletLocalizedPaymentString("TRANSIT_NO_CHARGE");
}

std::optional<std::string> WalletPaymentTransactionDeclinedReasonLocalizedString(Transaction::DeclinedReason reason) {
    // A reason without a text gives nothing, which lets WalletTransactionDescription go on to the
    // merchant's words.
    return WalletBundle()->text(formatText("DECLINED_REASON_%d", reason), "Payment");
}

std::optional<std::string> WalletTransactionSubtitle(const Transaction& transaction, bool suppressesNoChargeAmount) {
    const auto subtitle = merchantOrKind(transaction, suppressesNoChargeAmount);
    const bool declined = transaction.status == Transaction::Status::declined;
    if (!declined && transaction.status != Transaction::Status::refunded) return subtitle;
    const std::string status = WalletLocalizedPeerPaymentString(declined ? "TRANSACTION_DETAIL_STATUS_VALUE_DECLINED"
                                                                         : "TRANSACTION_DETAIL_STATUS_VALUE_REFUNDED");
    // Without a merchant or kind the status stands alone; otherwise the format takes the status
    // first and the subtitle second.
    if (!subtitle) return status;
    return formatText(WalletLocalizedPaymentString("PAYMENT_PASS_DETAILS_TRANSACTION_CELL_TIME_AND_STATUS_FORMAT"),
                      status, *subtitle);
}

std::optional<std::string> WalletTransactionDescription(const Transaction& transaction) {
    if (transaction.status == Transaction::Status::declined)
        if (auto reason = WalletPaymentTransactionDeclinedReasonLocalizedString(transaction.transactionDeclinedReason))
            return reason;
    return textIfAny(transaction.merchantProvidedDescription);
}
