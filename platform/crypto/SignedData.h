#pragma once

#include "platform/crypto/Certificate.h"

// Content inside a signature (CMS, RFC 5652), in DER, together with the signer's chain.
Bytes signData(ByteView content, const SigningIdentity& signer);

struct SignedData {
    Bytes content;
    Certificate signer;  // anybody below the anchor can sign: see that it is the one you expect
};

// Safe for a stranger's bytes. There must be one signature, by a certificate that verifyChain() accepts, and no more
// than 64 KiB in all.
Result<SignedData> verifySignedData(ByteView der, const Certificate& anchor, Date at);
