#include "platform/accounts/AccountServerBag.h"

#include "platform/crypto/Certificate.h"
#include "platform/http/HttpUrl.h"

namespace {

constexpr std::string_view urlKey = "ServerURL", anchorKey = "Anchor", environmentKey = "KRDSEnvironment",
                           deviceKey = "UniqueDeviceID";

}  // namespace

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

bool AccountServerBag::namesServer(std::string_view url, const Path& anchorFile) const {
    const auto pem = readFile(anchorFile);
    const auto anchor = Certificate::fromPem(pem ? asText(*pem) : "");
    return anchor && anchorPem() == anchor->pem() && defaults_.text(urlKey) == url;
}

Result<void> AccountServerBag::setServer(const std::string& url, const Path& anchorFile) const {
    if (!HttpUrl::parse(url)) return posixError(posix::invalidArgument, url + " is no https URL");
    const Certificate anchor = TRY(Certificate::fromPem(asText(TRY(readFile(anchorFile)))));
    TRY(setAnchorPem(anchor.pem()));
    return setServerUrl(url);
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
