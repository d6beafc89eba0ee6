#pragma once

#include "Daemon/flicket/peers/PeerValidation.h"

struct IncomingTransfer;

// Who is at the other end of a connection, judged by the validation record that it has sent and the chain that it
// presented in the handshake. Either may be empty. For the main queue; the checks block.
struct SenderChecks {
    // The address or number under which the sender is one of the user's contacts. A node gets its account.
    std::optional<std::string> resolveContact(SFNode* node = nullptr) const;
    // The node that stands for him; nothing when his own words about himself make no sense.
    SFNodeRef createPersonForAskRequest(const IncomingTransfer& ask) const;

    bool senderIsTrusted(const std::string& emailOrPhone) const;  // the chain proves that contact's account
    bool senderIsBlocked() const;
    bool senderIsMe() const;

    Bytes recordData;
    CertificateChain clientTrust;
};
