#pragma once

#include "Daemon/flicket/peers/PeerValidation.h"

struct IncomingTransfer;

// Who is at the other end of a connection, judged by the validation record that he has sent and the chain that he
// presented in the handshake. Either may be empty.
struct JudgedSender {
    SFNodeRef person;  // stands for one who asks; nothing when his own words about himself make no sense
    std::optional<std::string> contact;  // the address or number under which he is one of the user's contacts
    bool isTrusted = false;              // the chain proves that contact's account
    bool isBlocked = false;
    bool isMe = false;  // a device of the user's own
};

// These wait for the contacts and for the account's files, so they are not for the main queue.
JudgedSender judgeDiscoverer(const IncomingTransfer& told, const CertificateChain& clientTrust);
JudgedSender judgeAsker(const IncomingTransfer& told, const CertificateChain& clientTrust);
