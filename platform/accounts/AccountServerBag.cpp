#include "platform/accounts/AccountServerBag.h"

#include "platform/crypto/Certificate.h"

namespace {

constexpr std::string_view urlKey = "ServerURL", anchorKey = "Anchor", environmentKey = "KRDSEnvironment",
                           deviceKey = "UniqueDeviceID";

}  // namespace

Result<AccountServerAddress> AccountServerAddress::checked(const std::string& url, const Path& anchorFile) {
    if (!HttpUrl::parse(url)) return posixError(posix::invalidArgument, url + " is no https URL");
    return AccountServerAddress{url, TRY(Certificate::fromPem(asText(TRY(readFile(anchorFile))))).pem()};
}

std::optional<HttpUrl> AccountServerAddress::urlFor(std::string_view request) const {
    const auto base = HttpUrl::parse(url);
    return base ? std::optional(base->appending(request)) : std::nullopt;
}

bool AccountServerBag::namesServer() const { return !server().url.empty() && !server().anchorPem.empty(); }

AccountServerAddress AccountServerBag::server() const {
    return {defaults_.text(urlKey).value_or(""), defaults_.text(anchorKey).value_or("")};
}

std::uint32_t AccountServerBag::environment() const {
    return defaults_.value(environmentKey).to<std::uint32_t>().value_or(0);
}

Result<void> AccountServerBag::setServer(const AccountServerAddress& server) const {
    return defaults_.stored.update([&](Dictionary& values) {
        values[urlKey] = server.url;
        values[anchorKey] = server.anchorPem;
    });
}

std::optional<std::string> AccountServerBag::uniqueDeviceID(Random& random) const {
    if (auto known = defaults_.text(deviceKey)) return known;
    const Result<void> stored = defaults_.stored.update([&](Dictionary& values) {
        if (!values.contains(deviceKey)) values[deviceKey] = random.uuid().text();
    });
    return stored ? defaults_.text(deviceKey) : std::nullopt;
}
