#pragma once

#include "platform/settings/Defaults.h"

// Where an account server answers, and the anchor to which its certificates and those of all its accounts lead.
struct AccountServerAddress {
    static Result<AccountServerAddress> checked(const std::string& url, const Path& anchorFile);

    bool operator==(const AccountServerAddress&) const = default;

    std::string url, anchorPem;
};

// Which account server a device belongs to. It has one while an account is signed in there. Cheap to make, and for any
// thread.
class AccountServerBag {
public:
    explicit AccountServerBag(const Device& device = Device::current()) : defaults_("com.velmar.accounts", device) {}

    bool namesServer() const;  // both a URL and an anchor
    AccountServerAddress server() const;
    std::optional<std::string> urlForKey(std::string_view key) const;
    std::optional<std::string> anchorPem() const;
    std::uint32_t environment() const;  // for the metrics

    Result<void> setServer(const AccountServerAddress& server) const;
    // Once nobody is signed in there: its anchor would go on vouching for anybody.
    Result<void> forgetServer() const;
    Result<void> setServerUrl(std::string_view url) const;
    Result<void> setAnchorPem(std::string_view pem) const;

    // What this device calls itself towards the server. Made at the first call; nothing when it cannot be stored.
    std::optional<std::string> uniqueDeviceID(Random& random) const;

private:
    const Defaults defaults_;
};
