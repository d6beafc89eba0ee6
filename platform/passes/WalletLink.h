#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// A link into the wallet, taken apart: SCHEME://ROUTE/COMPONENT/...?NAME=VALUE&...
struct WalletLink {
    struct QueryItem {
        std::string name, value;
    };

    // Each occurrence of `webLiteral` is taken out first. Nothing for another scheme than the wallet's two, or for what
    // is no URL.
    static std::optional<WalletLink> parse(std::string_view url, std::string_view webLiteral);

    // The value of an item of that name.
    std::optional<std::string> firstNonEmpty(std::string_view name) const;
    std::optional<std::string> lastNonEmpty(std::string_view name) const;
    std::optional<std::string> first(std::string_view name) const;

    std::string route;                    // in lower case
    std::vector<std::string> components;  // none without a path; else the root, "/", is the first
    std::vector<QueryItem> query;
};

// The link to a transaction's details; by its own identifier where it has none of the bank's.
std::string WalletTransactionDetailsSensitiveURL(std::string_view serviceIdentifier,
                                                 std::string_view transactionIdentifier);

// Words in links. A number that stands for none of them is 0.
enum class WalletPaymentPassActionType { addValue = 1, renew = 2 };
const char* WalletPaymentPassActionTypeToString(WalletPaymentPassActionType type);
std::uint64_t WalletFeatureIdentifierFromString(std::string_view text);
std::uint64_t WalletPeerPaymentRegistrationFlowStateFromString(std::string_view text);
