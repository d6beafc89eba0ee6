#pragma once

#include "platform/values/Result.h"

// A ticket or card of the wallet.
struct WalletPass {
    enum class Type { ordinary = 0, payment = 1 };
    enum class Kind { none, credit, peer, transit };  // of a payment pass
    struct Field {
        std::string label, value;
    };

    static constexpr std::size_t sizeMax = 1 << 20;

    // Of a JSON object with a text "description", and perhaps "organization" and "fields". Whatever else it
    // claims, the pass is an ordinary one.
    static Result<WalletPass> fromData(Bytes data);

    Type type() const { return kind == Kind::none ? Type::ordinary : Type::payment; }
    std::string url() const;
    const std::string& notificationCenterTitle() const {
        return organization.empty() ? localizedDescription : organization;
    }
    bool shouldSuppressNoChargeAmount() const { return kind == Kind::transit; }

    std::string uniqueID;  // of an ordinary pass the SHA-256 of its data, in lower-case hexadecimal
    std::string localizedDescription, organization;
    std::vector<Field> fields;
    Bytes data;

    Kind kind = Kind::none;
    std::string balance;  // a WalletDecimal's text; empty: the pass keeps none
    std::string currencyCode;
};
