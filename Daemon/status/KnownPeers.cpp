#include "Daemon/status/KnownPeers.h"

#include "Daemon/status/ContactForms.h"

namespace {

constexpr std::size_t peerCacheSizeMax = 1024;

template <class T>
void remember(std::map<std::string, T>& cache, std::string_view name, const T& value) {
    std::string key = lowerCased(name);
    if (cache.size() >= peerCacheSizeMax && !cache.contains(key)) cache.erase(cache.begin());
    cache.insert_or_assign(std::move(key), value);
}

template <class T>
std::optional<T> recall(const std::map<std::string, T>& cache, std::string_view name) {
    const auto found = cache.find(lowerCased(name));
    return found == cache.end() ? std::nullopt : std::optional(found->second);
}

}  // namespace

std::optional<SDVelmarIDVerifiedIdentity> KnownPeers::verifiedIdentityForVelmarID(std::string_view emailOrPhone) const {
    const std::lock_guard lock(mutex_);
    return recall(verifiedIdentities_, emailOrPhone);
}

void KnownPeers::cacheIdentity(const SDVelmarIDVerifiedIdentity& identity) {
    const std::lock_guard lock(mutex_);
    remember(verifiedIdentities_, identity.emailOrPhone, identity);
}

std::optional<Certificate> KnownPeers::copyCertificateForRealName(std::string_view realName) const {
    const std::lock_guard lock(mutex_);
    return recall(certificates_, realName);
}

void KnownPeers::cacheCertificate(const Certificate& certificate, std::string_view realName) {
    const std::lock_guard lock(mutex_);
    remember(certificates_, realName, certificate);
}
