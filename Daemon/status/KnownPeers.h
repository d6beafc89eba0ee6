#pragma once

#include <map>
#include <mutex>

#include "Daemon/status/SDVelmarIDVerifiedIdentity.h"
#include "platform/crypto/Certificate.h"

// The peers whose identity has been proved since the daemon's start. Letter case does not count. For any queue.
class KnownPeers {
public:
    std::optional<SDVelmarIDVerifiedIdentity> verifiedIdentityForVelmarID(std::string_view emailOrPhone) const;
    void cacheIdentity(const SDVelmarIDVerifiedIdentity& identity);
    std::optional<Certificate> copyCertificateForRealName(std::string_view realName) const;
    void cacheCertificate(const Certificate& certificate, std::string_view realName);

private:
    mutable std::mutex mutex_;
    std::map<std::string, SDVelmarIDVerifiedIdentity> verifiedIdentities_;
    std::map<std::string, Certificate> certificates_;
};
