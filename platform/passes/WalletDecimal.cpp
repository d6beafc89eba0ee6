/*
 * Calculates with decimals exactly, as a whole number of ten-thousandths instead of floating
 * point. Parsing and adding both refuse a result whose size reaches decimalLimit.
 */
#include "platform/passes/WalletDecimal.h"

#include <cstdlib>

#include "platform/values/Text.h"

namespace {
constexpr std::size_t decimalPlaces = 4;
// Two numbers below this limit add up to less than 2 * 10^18, which fits in 64 bits, so plus can
// add first and check afterwards.
constexpr std::int64_t decimalUnit = 10'000, decimalLimit = 1'000'000'000'000'000'000;
}  // namespace

// "-12.5" loses its sign, "5" is padded to "5000", and "125000" is read as one number and negated.
std::optional<WalletDecimal> WalletDecimal::parse(std::string_view text) {
    const bool negative = text.starts_with('-');
    const std::vector<std::string> parts = split(text.substr(negative), '.');
    if (parts.empty() || parts.size() > 2 || parts[0].empty()) return {};
    std::string fraction = parts.size() == 2 ? parts[1] : "0";
    if (fraction.empty() || fraction.size() > decimalPlaces) return {};
    fraction.resize(decimalPlaces, '0');
    const auto size = parseNumber<std::uint64_t>(parts[0] + fraction);
    if (!size || *size >= static_cast<std::uint64_t>(decimalLimit)) return {};
    return WalletDecimal(static_cast<std::int64_t>(*size) * (negative ? -1 : 1));
}

std::string WalletDecimal::text() const {
    const std::int64_t size = std::abs(tenThousandths_);
    // The added unit keeps leading zeros: for 1.05 the rest 500 becomes 10500, then "0500", and
    // the loop trims it to "05". Two places stay, so 7 is "7.00".
    std::string fraction = std::to_string(decimalUnit + size % decimalUnit).substr(1);
    while (fraction.size() > 2 && fraction.back() == '0') fraction.pop_back();
    return (isNegative() ? "-" : "") + std::to_string(size / decimalUnit) + "." + fraction;
}

std::optional<WalletDecimal> WalletDecimal::plus(WalletDecimal other) const {
    const std::int64_t sum = tenThousandths_ + other.tenThousandths_;
    if (std::abs(sum) >= decimalLimit) return {};
    return WalletDecimal(sum);
}

std::optional<WalletCurrencyAmount> WalletCurrencyAmountMake(std::string_view amount, std::string currencyCode) {
    const auto number = WalletDecimal::parse(amount);
    if (!number) return {};
    return WalletCurrencyAmount{*number, std::move(currencyCode)};
}
