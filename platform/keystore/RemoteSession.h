#pragma once

#include "platform/keystore/CredentialContexts.h"
#include "platform/keystore/KeyBag.h"
#include "platform/keystore/KeyStoreInterface.h"
#include "platform/keystore/SigningKey.h"

namespace vkx {

// One side of an exchange between two key stores that have countersigned each other's long-term key.
//
//   originator, step 1:  ephemeral key (32 bytes)                            ->
//   responder,  step 1:  <-  ephemeral key and signature (96 bytes)
//   originator, step 2:  sealed: signature, and the escrow secret or token   ->
//   responder,  step 2:  checks both and does what the kind says; no message
//
// The responder then makes the escrow record with setUp(); the originator ends with confirm(), which needs no further
// message. A step that fails ends the session. Lives on the key store's queue, which owns it and its bag.
class RemoteSession {
public:
    struct Keys {
        SigningKey local;
        SecureBytes localPrivate;
        SigningKey remote;
    };

    // The secret is the escrow secret of an originator, or the context that an authorization is for.
    static Result<RemoteSession> open(KeyBag& bag, const CredentialContexts& contexts, Random& random,
                                      std::uint32_t flags, Keys keys, ByteView secret);

    Result<SecureBytes> step(ByteView message);
    Result<void> setUp(ByteView passcode);
    Result<SecureBytes> confirm();  // the new escrow secret, where the session made one
    Result<SecureBytes> sharedToken() const;
    bool belongsTo(const KeyBag& bag) const { return &bag == &bag_; }

private:
    enum class Stage { opened, awaitingPeer, finished, broken };

    RemoteSession(KeyBag& bag, const CredentialContexts& contexts, Random& random, std::uint32_t flags, Keys keys,
                  ByteView secret);

    Result<void> checkOriginatorMayOpen() const;
    Result<void> checkResponderMayOpen() const;
    Result<void> checkOriginatorIsUnlocked() const;

    Result<SecureBytes> greet(ByteView message) const;
    Result<SecureBytes> answerGreeting(ByteView message);
    Result<SecureBytes> prove(ByteView message);
    Result<SecureBytes> acceptProof(ByteView message);
    Result<void> checkProof(ByteView proof);
    Result<void> grant();

    Result<void> agreeWith(ByteView peerEphemeralKey);
    SecureBytes responderStatement() const;
    SecureBytes originatorStatement() const;
    SecureBytes derive(std::string_view purpose) const;
    bool unlocks() const { return kind_ == session::unlockWithToken || kind_ == session::unlockWithSecret; }
    ByteView peer() const { return keys_.remote.publicKey(); }

    KeyBag& bag_;
    const CredentialContexts& contexts_;
    session::Kind kind_;
    bool originator_;
    Keys keys_;
    SecureBytes escrowSecret_, context_;
    SecureBytes ephemeralPrivate_, ephemeralPublic_;
    SecureBytes shared_, transcript_;  // empty until the peer's ephemeral key is known
    Stage stage_ = Stage::opened;
};

}  // namespace vkx
