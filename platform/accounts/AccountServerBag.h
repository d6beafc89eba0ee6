#pragma once

#include "platform/settings/Defaults.h"

// Which account server a device belongs to: where it answers, and the anchor to which its certificates and those of
// all accounts lead. A new device has none. Cheap to make, and for any thread.
class AccountServerBag {
public:
    explicit AccountServerBag(const Device& device = Device::current()) : defaults_("com.velmar.accounts", device) {}

    bool namesServer() const;                                              // both a URL and an anchor
    bool namesServer(std::string_view url, const Path& anchorFile) const;  // just that one
    std::optional<std::string> urlForKey(std::string_view key) const;
    std::optional<std::string> anchorPem() const;
    std::uint32_t environment() const;  // for the metrics

    Result<void> setServer(const std::string& url, const Path& anchorFile) const;  // checks both, then sets them
    Result<void> setServerUrl(std::string_view url) const;
    Result<void> setAnchorPem(std::string_view pem) const;

    // What this device calls itself towards the server. Made at the first call; nothing when it cannot be stored.
    std::optional<std::string> uniqueDeviceID(Random& random) const;

private:
    const Defaults defaults_;
};
