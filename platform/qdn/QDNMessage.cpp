/*
 * Turns protobufs, message contexts and the reasons for a failed send into texts and Error values.
 * A refusal or an outcome serves both as the error's code and as the index of its text, so each
 * table must keep the order of its enum.
 */
#include "platform/qdn/QDNMessage.h"

#include "platform/ether/Envelope.h"
#include "platform/log/Log.h"

std::string QDNProtobuf::description() const {
    return formatText("type %d%s, %d bytes", type, isResponse ? " (response)" : "", data.size());
}

std::string QDNMessageContext::description() const {
    return outgoingResponseIdentifier +
           (incomingResponseIdentifier.empty() ? "" : ", answers " + incomingResponseIdentifier) +
           (fromServerStorage ? ", from storage" : "");
}

Error QDNError(QDNRefusal refusal) {
    constexpr const char* texts[] = {"",          "no destination", "unknown destination", "no right to the topic",
                                     "too large", "no space"};
    return {std::string(QDNErrorDomain), static_cast<int>(refusal), texts[static_cast<int>(refusal)]};
}

Error QDNSendError(ether::Outcome outcome) {
    constexpr const char* texts[] = {"",         "timed out",  "replaced", "no route",  "unknown destination",
                                     "no space", "signed out", "refused",  "not stored"};
    const auto code = static_cast<std::size_t>(outcome);
    // The empty error is what QDNService::hand reads as success.
    if (outcome == ether::Outcome::arrived) return {};
    // An outcome beyond the table gets a general text instead of reading past its end.
    return {std::string(QDNSendErrorDomain), static_cast<int>(code), code < std::size(texts) ? texts[code] : "failed"};
}
