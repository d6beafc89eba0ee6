#include "platform/keystore/RemoteSession.h"

#include "platform/crypto/Ciphers.h"
#include "platform/keystore/CredentialManagerInterface.h"
#include "platform/keystore/SoftStatus.h"
#include "platform/settings/LockFacts.h"

namespace vkx {
namespace {

using TokenUse = KeyBag::TokenUse;

constexpr std::size_t escrowSecretSizeMax = 128;
constexpr std::string_view sealingPurpose = "vkx proof", sharedTokenPurpose = "vkx shared token",
                           unlockTokenPurpose = "vkx unlock token";

SecureBytes randomKey(Random& random) {
    SecureBytes key(ciphers::keySize);
    random.fill(key);
    return key;
}

}  // namespace

RemoteSession::RemoteSession(KeyBag& bag, const CredentialContexts& contexts, Random& random, std::uint32_t flags,
                             Keys keys, ByteView secret)
    : bag_(bag),
      contexts_(contexts),
      kind_(static_cast<session::Kind>(flags & ~session::originator)),
      originator_(flags & session::originator),
      keys_(std::move(keys)),
      ephemeralPrivate_(randomKey(random)),
      ephemeralPublic_(ciphers::agreementPublicKey(ephemeralPrivate_)) {
    if (originator_) {
        escrowSecret_ = kind_ == session::createEscrow ? randomKey(random) : secureCopy(secret);
    } else {
        context_ = secureCopy(secret);
    }
}

Result<RemoteSession> RemoteSession::open(KeyBag& bag, const CredentialContexts& contexts, Random& random,
                                          std::uint32_t flags, Keys keys, ByteView secret) {
    RemoteSession opened(bag, contexts, random, flags, std::move(keys), secret);
    TRY(require(opened.kind_ >= session::unlockWithToken && opened.kind_ <= session::authorization,
                status::badArgument));
    // Only the side that holds a record resets it, and without an exchange.
    TRY(require(opened.kind_ != session::resetEscrow, status::notPrivileged));
    // A device without a passcode neither unlocks others nor makes records. It still tells whether it has one.
    const bool usesRecord = !opened.originator_ && opened.kind_ != session::createEscrow;
    TRY(require(usesRecord || TRY(bag.hasPasscode()), status::notPermitted));
    TRY(opened.originator_ ? opened.checkOriginatorMayOpen() : opened.checkResponderMayOpen());
    return opened;
}

Result<void> RemoteSession::checkOriginatorMayOpen() const {
    TRY(checkOriginatorIsUnlocked());
    if (kind_ == session::unlockWithToken) return require(bag_.token(peer(), TokenUse::toPresent), status::notFound);
    return require(!escrowSecret_.empty() && escrowSecret_.size() <= escrowSecretSizeMax, status::badArgument);
}

Result<void> RemoteSession::checkResponderMayOpen() const {
    if (kind_ == session::createEscrow) return {};
    TRY(require(TRY(bag_.hasEscrowRecord(peer())), status::notFound));
    TRY(require(bag_.areRecordsUnwrapped(), status::recordUnavailable));
    TRY(require(bag_.lockState() != facts::bagLocking, status::notReady));
    if (kind_ == session::unlockWithToken) {
        return require(bag_.token(peer(), TokenUse::toAccept), status::recordUnavailable);
    }
    return require(kind_ != session::authorization || contexts_.exists(context_), status::badArgument);
}

// The refusal is none of those that an originator takes for a bad key.
Result<void> RemoteSession::checkOriginatorIsUnlocked() const {
    return require(kind_ == session::createEscrow || bag_.lockState() == facts::bagUnlocked, status::recordUnavailable);
}

Result<SecureBytes> RemoteSession::step(ByteView message) {
    TRY(require(stage_ == Stage::opened || stage_ == Stage::awaitingPeer, status::badArgument));
    const bool first = std::exchange(stage_, Stage::broken) == Stage::opened;
    SecureBytes reply = first ? TRY(originator_ ? greet(message) : answerGreeting(message))
                              : TRY(originator_ ? prove(message) : acceptProof(message));
    stage_ = first ? Stage::awaitingPeer : Stage::finished;
    return reply;
}

Result<SecureBytes> RemoteSession::greet(ByteView message) const {
    TRY(require(message.empty(), status::badArgument));
    return ephemeralPublic_;
}

Result<SecureBytes> RemoteSession::answerGreeting(ByteView message) {
    TRY(agreeWith(message));
    return joined({ephemeralPublic_, ciphers::sign(keys_.localPrivate, responderStatement())});
}

Result<SecureBytes> RemoteSession::prove(ByteView message) {
    TRY(checkOriginatorIsUnlocked());
    TRY(require(message.size() == ciphers::keySize + ciphers::signatureSize, status::badArgument));
    TRY(agreeWith(message.first(ciphers::keySize)));
    TRY(require(ciphers::verify(peer(), responderStatement(), message.last(ciphers::signatureSize)),
                status::badSignature));
    const SecureBytes* proof =
        kind_ == session::unlockWithToken ? bag_.token(peer(), TokenUse::toPresent) : &escrowSecret_;
    TRY(require(proof, status::notFound));
    const SecureBytes signature = ciphers::sign(keys_.localPrivate, originatorStatement());
    return ciphers::sealOnce(derive(sealingPurpose), joined({signature, *proof}));
}

Result<SecureBytes> RemoteSession::acceptProof(ByteView message) {
    const auto opened = ciphers::unseal(derive(sealingPurpose), message);
    TRY(require(opened && opened->size() > ciphers::signatureSize, status::badSignature));
    const ByteView content = *opened;
    TRY(require(ciphers::verify(peer(), originatorStatement(), content.first(ciphers::signatureSize)),
                status::badSignature));
    TRY(checkProof(content.subspan(ciphers::signatureSize)));
    TRY(grant());
    return SecureBytes{};
}

Result<void> RemoteSession::checkProof(ByteView proof) {
    if (kind_ == session::createEscrow) {
        escrowSecret_ = secureCopy(proof);
        return {};
    }
    TRY(require(bag_.areRecordsUnwrapped(), status::recordUnavailable));
    if (kind_ != session::unlockWithToken) {
        return require(TRY(bag_.acceptsEscrowSecret(peer(), proof)), status::notAuthenticated);
    }
    // A token is good for one try. After a wrong one the peer's state asks for the escrow secret again.
    const SecureBytes* token = bag_.token(peer(), TokenUse::toAccept);
    const bool matches = token && ciphers::equalInConstantTime(*token, proof);
    bag_.dropToken(peer(), TokenUse::toAccept);
    return require(matches, status::notAuthenticated);
}

Result<void> RemoteSession::grant() {
    if (kind_ == session::authorization) return contexts_.addCredential(context_, kVCMCredentialTypeKinvaleUnlock);
    if (!unlocks()) return {};
    TRY(bag_.unlock());
    bag_.keepToken(peer(), TokenUse::toAccept, derive(unlockTokenPurpose));
    return {};
}

Result<void> RemoteSession::setUp(ByteView passcode) {
    TRY(require(!originator_ && kind_ == session::createEscrow && stage_ == Stage::finished, status::failed));
    TRY(require(TRY(bag_.acceptsPasscode(passcode)), status::notAuthenticated));
    return bag_.storeEscrowRecord(peer(), escrowSecret_);
}

Result<SecureBytes> RemoteSession::confirm() {
    TRY(require(stage_ == Stage::finished, status::failed));
    if (originator_ && kind_ == session::createEscrow) {
        bag_.dropToken(peer(), TokenUse::toPresent);
        return escrowSecret_;
    }
    if (originator_ && unlocks()) bag_.keepToken(peer(), TokenUse::toPresent, derive(unlockTokenPurpose));
    return SecureBytes{};
}

Result<SecureBytes> RemoteSession::sharedToken() const {
    TRY(require(!shared_.empty() && stage_ != Stage::broken, status::failed));
    return derive(sharedTokenPurpose);
}

Result<void> RemoteSession::agreeWith(ByteView peerEphemeralKey) {
    auto shared = ciphers::agree(ephemeralPrivate_, peerEphemeralKey);
    TRY(require(shared.has_value(), status::badArgument));
    shared_ = std::move(*shared);
    const SecureBytes ours = joined({keys_.local.publicKey(), ephemeralPublic_});
    const SecureBytes theirs = joined({peer(), peerEphemeralKey});
    transcript_ = originator_ ? joined({ours, theirs}) : joined({theirs, ours});
    return {};
}

// It leaves the kind out: an originator takes a bad signature for a changed key, and deletes its own.
SecureBytes RemoteSession::responderStatement() const { return joined({asBytes("vkx responder"), transcript_}); }

SecureBytes RemoteSession::originatorStatement() const {
    SecureBytes statement = joined({asBytes("vkx originator"), transcript_});
    appendWord(statement, kind_);
    return statement;
}

SecureBytes RemoteSession::derive(std::string_view purpose) const {
    return ciphers::deriveKey(shared_, purpose, transcript_);
}

}  // namespace vkx
