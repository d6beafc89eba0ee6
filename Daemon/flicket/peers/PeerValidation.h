#pragma once

#include "platform/crypto/Certificate.h"
#include "platform/queues/Lifetime.h"
#include "vuvidir/SFNode.h"

// Whether a peer is who its validation record says. Without a PeerIdentityProvider nobody is.
// The checks wait for contacts and for the account's files, so they are not for the main queue.
//
// A trust is the chain that the peer presented in the TLS handshake, which has proved only that the peer holds the
// leaf's key. It is empty when the peer presented none. Empty record data is no record.

std::optional<CertificateChain> copyCertificateChainFromTrust(const CertificateChain& trust);  // never empty

// The digests that the texts spell in hexadecimal, as a combined hash (Daemon/status/Hashing.h).
std::string combinedHashStringFromArray(const std::vector<std::string>& hexadecimals);

// The combined hashes of the addresses and numbers that a peer has proved to own.
struct ValidatedHashes {
    std::string email, phone;
};

// True when the record is sound, belongs to the chain's account, and names one of the user's contacts, whose identity
// is then in the monitor's cache. The hashes are set as soon as the first two hold, and never otherwise.
bool validateRecordAndCacheIdentity(ByteView recordData, const CertificateChain& trust, std::string_view realName,
                                    ValidatedHashes& hashes);

enum class IdentityLookup { allowed, skipped };  // whether to wait for the account server when no identity is cached

// The address or number under which the peer is one of the user's contacts. A node, if one is given, gets the account
// identifier and the hashes when there is a verified identity for it.
std::optional<std::string> validateRecordAndCacheInfoForPerson(ByteView recordData, const CertificateChain& trust,
                                                               SFNode* node, IdentityLookup lookup);

// For the main queue: the same on a queue of its own, and without a wait for the account server. What is found comes
// later, unless the subscription has gone.
struct JudgedPeer {
    bool hasChain = false, isContact = false;
    std::string velmarID, emailHash, phoneHash;  // as a node gets them
};
Subscription judgePeer(Bytes recordData, CertificateChain trust, std::string realName,
                       std::function<void(const JudgedPeer&)> judged);
