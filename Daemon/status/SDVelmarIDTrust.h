#pragma once

#include "Daemon/status/SDVelmarIDVerifiedIdentity.h"
#include "platform/queues/Queue.h"
#include "vuvidir/SFVelmarIDTrust.h"

// Whether a peer's chain is that of the account which the identity names. For any queue.

// Without a chain or an identity the completion runs at once; else on the queue, or without one in the background.
void SDVelmarIDAuthenticateCertificateChain(CertificateChain chain, std::optional<SDVelmarIDVerifiedIdentity> identity,
                                            const std::shared_ptr<Queue>& queue,
                                            std::function<void(bool trusted, std::int64_t status)> completion);
Result<void> SDVelmarIDAuthenticateCertificateChainSync(const CertificateChain& chain,
                                                        const std::optional<SDVelmarIDVerifiedIdentity>& identity);

// What TLS shows of an own identity: its certificate and those of its issuers, without the anchor.
SigningIdentity SDTrustChainForIdentity(const SigningIdentity& identity);
