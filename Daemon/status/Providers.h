#pragma once

#include "Daemon/status/SDVelmarIDVerifiedIdentity.h"
#include "platform/contacts/Contact.h"
#include "platform/crypto/Certificate.h"
#include "platform/queues/Program.h"
#include "vuvidir/SFVelmarID.h"

// What the status monitor asks of the features that stand on it. It finds each in the Program, makes none itself, and
// does without those that are missing. It asks from any queue, and never with its lock held.

// Without it there is no identity and no validation record, and so no contacts-only mode. Whoever provides it posts
// the notifications of SFVelmarID.h when the identity or the record changes.
struct AccountIdentityProvider {
    virtual ~AccountIdentityProvider() = default;

    virtual SFVelmarIDAccountState accountStateForVelmarID(const std::string& velmarID) = 0;
    virtual std::optional<SigningIdentity> copyIdentityForVelmarID(const std::string& velmarID) = 0;
    virtual Dictionary validationRecordInfoForVelmarID(const std::string& velmarID) = 0;
    virtual std::optional<SFVelmarIDContactInfo> contactInfoForVelmarID(const std::string& velmarID) = 0;
    // Checks a stranger's record and reads it. Called on a background queue; may answer from any.
    virtual void parseValidationRecordData(Bytes data, std::function<void(Result<Dictionary>)> completion) = 0;
};

// What beaming asks of the account agent about other people. The agent publishes it beside the one above; without it
// no peer is ever identified.
struct PeerIdentityProvider {
    using Identity = SDVelmarIDVerifiedIdentity;

    virtual ~PeerIdentityProvider() = default;

    virtual Result<void> verifyCertificateChain(const CertificateChain& chain) = 0;  // up to the account root
    virtual Result<Identity> verifiedIdentityForCertificateChain(const CertificateChain& chain,
                                                                 const std::string& emailOrPhone) = 0;
    // These two may ask the account server. The first waits for it; the second answers on any queue.
    virtual std::optional<Identity> verifiedIdentityForEmailOrPhone(const std::string& emailOrPhone) = 0;
    virtual void verifiedIdentityForEmailOrPhone(const std::string& emailOrPhone,
                                                 std::function<void(Result<Identity>)> completion) = 0;
};

// The hashes of the user's contacts. The queries block.
struct ContactHashes {
    virtual ~ContactHashes() = default;

    virtual void activate() = 0;
    virtual void hashesNeedUpdating() = 0;
    virtual void updateMeCard(Contact card) = 0;
    virtual bool acquireTokenForIdentifier(std::uint64_t identifier) = 0;

    virtual std::optional<Contact> contactForCombinedHash(std::string_view combinedHash) = 0;
    virtual std::optional<std::string> addressOrNumForHash(std::string_view combinedHash) = 0;
    virtual std::optional<std::string> contactIdentifierForMediumHashes(ByteView hashes) = 0;
    virtual bool contactsContainsShortHashes(ByteView hashes) = 0;
};

// Without it nobody is a contact. It is first asked after the first unlock.
struct ContactHashProvider {
    virtual ~ContactHashProvider() = default;
    virtual std::shared_ptr<ContactHashes> contactHashes() = 0;
};

// Without it the hotspot is not in use. Whoever provides it posts kStatusHotspotQTSStateChanged when that changes.
struct HotspotProvider {
    virtual ~HotspotProvider() = default;
    virtual bool hotspotInUse() = 0;
    virtual void disableTethering() = 0;
    virtual std::string hotspotName() { return {}; }      // empty while it is not up
    virtual std::string hotspotPassword() { return {}; }  // makes one if there is none; empty when that fails
};

// Without it no attempt to unlock is running. Hand-over asks it from the main queue, and stays off the link meanwhile.
struct UnlockAttemptProvider {
    virtual ~UnlockAttemptProvider() = default;
    virtual bool attemptInProgress() = 0;
};

enum class WristState : std::int64_t { unknown = 0, detectDisabled = 1, off = 2, on = 3 };
inline constexpr std::int32_t unknownWatchLockState = -1;

// Without it the paired watch's states are unknown.
struct PairedWatchProvider {
    virtual ~PairedWatchProvider() = default;
    virtual std::int32_t lockState() = 0;
    virtual WristState wristState() = 0;
};

// Has the monitor, if there is one yet, look again at all that hangs on a provider. It does so on the main queue.
void providersChanged();

// publishProvider<HotspotProvider>(browser)
template <class Provider>
void publishProvider(std::type_identity_t<std::shared_ptr<Provider>> provider) {
    Program::current().publish<Provider>(std::move(provider));
    providersChanged();
}
