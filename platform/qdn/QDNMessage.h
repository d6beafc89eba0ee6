#pragma once

#include "platform/queues/Time.h"
#include "platform/values/Error.h"

struct QDNProtobuf {
    Bytes data;
    std::uint16_t type = 0;
    bool isResponse = false;

    std::string description() const;  // without the data
    bool operator==(const QDNProtobuf&) const = default;
};

struct QDNMessageContext {
    Date serverReceivedTime;                 // when the neighbourhood took the message, by its clock
    bool fromServerStorage = false;          // it has waited somewhere, for a route or for a program
    std::string outgoingResponseIdentifier;  // the message's identifier
    std::string incomingResponseIdentifier;  // what its sender gave as QDNSendMessageOptionPeerResponseIdentifierKey
    std::string toID;                        // of a message to a person: the address that it was sent to
    Date receivedTime;                       // as serverReceivedTime, but by this device's clock: to tell an age

    std::string description() const;
};

inline constexpr double QDNMaxMessageTimeout = 30 * Date::secondsPerDay;
inline constexpr std::size_t QDNMaxMessageValues = 1 << 14;  // in a dictionary that is sent

// The keys of a send's options. Seconds; 0 or less has already passed:
inline constexpr std::string_view QDNSendMessageOptionTimeoutKey = "Timeout";
// The message's identifier: a Uuid, its 16 bytes or its text. A device takes each from a sender once.
inline constexpr std::string_view QDNSendMessageOptionUUIDKey = "UUID";
// Texts:
inline constexpr std::string_view QDNSendMessageOptionIdentifierKey = "Identifier";  // in place of that Uuid
inline constexpr std::string_view QDNSendMessageOptionQueueOneIdentifierKey = "QueueOneIdentifier";
inline constexpr std::string_view QDNSendMessageOptionPeerResponseIdentifierKey = "PeerResponseIdentifier";
inline constexpr std::string_view QDNSendMessageOptionFromIDKey = "FromID";  // to a person: which own address sends
// Booleans:
inline constexpr std::string_view QDNSendMessageOptionRequireBluetoothKey = "RequireBluetooth";
inline constexpr std::string_view QDNSendMessageOptionLocalDeliveryKey = "LocalDelivery";
inline constexpr std::string_view QDNSendMessageOptionForceLocalDeliveryKey = "ForceLocalDelivery";
inline constexpr std::string_view QDNSendMessageOptionFireAndForgetKey = "FireAndForget";
inline constexpr std::string_view QDNSendMessageOptionNonWakingKey = "NonWaking";
inline constexpr std::string_view QDNSendMessageOptionWantsClientAcknowledgementKey = "WantsClientAcknowledgement";
// These change nothing:
inline constexpr std::string_view QDNSendMessageOptionEnforceRemoteTimeoutsKey = "EnforceRemoteTimeouts";
inline constexpr std::string_view QDNSendMessageOptionExpectsPeerResponseKey = "ExpectsPeerResponse";
inline constexpr std::string_view QDNSendMessageOptionActivityContinuationKey = "ActivityContinuation";

// Why a send is refused at once.
inline constexpr std::string_view QDNErrorDomain = "QDNErrorDomain";
enum class QDNRefusal { noDestination = 1, unknownDestination, notEntitled, tooLarge, noSpace };
Error QDNError(QDNRefusal refusal);

// Why an accepted one has failed; the codes are those of ether::Outcome (platform/ether/Envelope.h).
inline constexpr std::string_view QDNSendErrorDomain = "QDNSendErrorDomain";
namespace ether {
enum class Outcome : std::uint8_t;
}
Error QDNSendError(ether::Outcome outcome);  // no error for one that has arrived
