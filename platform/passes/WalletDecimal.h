#pragma once

#include <cstdint>
#include <optional>
#include <string>

// An exact amount of money, with up to 14 digits before the point and 4 behind it.
class WalletDecimal {
public:
    static std::optional<WalletDecimal> parse(std::string_view text);  // "-12.5"
    std::string text() const;                                          // with two decimals at least: "-12.50"

    std::optional<WalletDecimal> plus(WalletDecimal other) const;  // nothing: too many digits
    WalletDecimal negated() const { return WalletDecimal(-tenThousandths_); }
    bool isZero() const { return tenThousandths_ == 0; }
    bool isNegative() const { return tenThousandths_ < 0; }

private:
    explicit WalletDecimal(std::int64_t tenThousandths) : tenThousandths_(tenThousandths) {}

    std::int64_t tenThousandths_;
};

struct WalletCurrencyAmount {
    WalletDecimal amount;
    std::string currencyCode;
};

// Nothing unless the amount is a number.
std::optional<WalletCurrencyAmount> WalletCurrencyAmountMake(std::string_view amount, std::string currencyCode);
