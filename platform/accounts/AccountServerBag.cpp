#include "platform/accounts/AccountServerBag.h"

#include "platform/crypto/Certificate.h"
#include "platform/http/HttpUrl.h"

namespace {

constexpr std::string_view urlKey = "ServerURL", anchorKey = "Anchor", environmentKey = "KRDSEnvironment",
                           deviceKey = "UniqueDeviceID";

}  // namespace

Result<AccountServerAddress> AccountServerAddress::checked(const std::string& url, const Path& anchorFile) {
    if (!HttpUrl::parse(url)) return posixError(posix::invalidArgument, url + " is no https URL");
    return AccountServerAddress{url, TRY(Certificate::fromPem(asText(TRY(readFile(anchorFile))))).pem()};
}

bool AccountServerBag::namesServer() const { return defaults_.text(urlKey) && anchorPem(); }

std::optional<std::string> AccountServerBag::urlForKey(std::string_view key) const {
    auto url = defaults_.text(urlKey);
    if (url) url->append(url->ends_with('/') ? "" : "/").append(key);
    return url;
}

std::optional<std::string> AccountServerBag::anchorPem() const { return defaults_.text(anchorKey); }

std::uint32_t AccountServerBag::environment() const {
    return defaults_.value(environmentKey).to<std::uint32_t>().value_or(0);
}

AccountServerAddress AccountServerBag::server() const {
    return {defaults_.text(urlKey).value_or(""), anchorPem().value_or("")};
}

Result<void> AccountServerBag::setServer(const AccountServerAddress& server) const {
    TRY(setAnchorPem(server.anchorPem));
    return setServerUrl(server.url);
}

Result<void> AccountServerBag::forgetServer() const {
    TRY(defaults_.remove(anchorKey));
    return defaults_.remove(urlKey);
}

Result<void> AccountServerBag::setServerUrl(std::string_view url) const { return defaults_.set(urlKey, url); }

Result<void> AccountServerBag::setAnchorPem(std::string_view pem) const { return defaults_.set(anchorKey, pem); }

std::optional<std::string> AccountServerBag::uniqueDeviceID(Random& random) const {
    if (auto known = defaults_.text(deviceKey)) return known;
    const Result<void> stored = defaults_.stored.update([&](Dictionary& values) {
        if (!values.contains(deviceKey)) values[deviceKey] = random.uuid().text();
    });
    return stored ? defaults_.text(deviceKey) : std::nullopt;
}
