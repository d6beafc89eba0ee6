#pragma once

#include "platform/http/HttpUrl.h"
#include "platform/settings/Defaults.h"

// Where an account server answers, and the anchor to which its certificates and those of all its accounts lead.
struct AccountServerAddress {
    static Result<AccountServerAddress> checked(const std::string& url, const Path& anchorFile);

    std::optional<HttpUrl> urlFor(std::string_view request) const;  // nothing without a server
    bool operator==(const AccountServerAddress&) const = default;

    std::string url, anchorPem;
};

// Which account server a device belongs to. A new device has none. Cheap to make, and for any thread.
class AccountServerBag {
public:
    explicit AccountServerBag(const Device& device = Device::current()) : defaults_("com.velmar.accounts", device) {}

    bool namesServer() const;  // both a URL and an anchor
    AccountServerAddress server() const;
    std::uint32_t environment() const;  // for the metrics

    Result<void> setServer(const AccountServerAddress& server) const;

    // What this device calls itself towards the server. Made at the first call; nothing when it cannot be stored.
    std::optional<std::string> uniqueDeviceID(Random& random) const;

private:
    const Defaults defaults_;
};
