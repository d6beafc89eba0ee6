#pragma once

#include "platform/values/Error.h"

// What the user's devices ask of each other for a hand-over. Each message is a dictionary, which the companion link
// carries as it is, and QDN as a property list. A value of the wrong kind counts as missing.
namespace kinhop {

inline constexpr std::string_view activityTopic = "com.velmar.private.ferrix.kinvale.activity";
inline constexpr std::string_view encryptionTopic = "com.velmar.private.ferrix.kinvale.encryption";

// On the companion link.
inline constexpr std::string_view keyRequestID = "com.velmar.kinhop.encryption-key-request";
inline constexpr std::string_view payloadRequestID = "com.velmar.kinhop.payload-request";

// Over QDN. The first three are of the activity topic.
enum MessageType : std::uint16_t { payloadRequestType = 1, payloadReplyType, pushType, keyRequestType, keyReplyType };
inline bool isAboutKeys(MessageType type) { return type == keyRequestType || type == keyReplyType; }
inline constexpr int messagePriority = 300;

namespace key {
inline constexpr std::string_view previousKeyIdentifier = "rKeyPreviousIdentifier", keyData = "rKeyDataRepresentation",
                                  localOnly = "rLocalOnly";
inline constexpr std::string_view advertisementPayload = "rAdvPayload", command = "rClientCommand",
                                  identifier = "rIdentifier";
inline constexpr std::string_view activityPayload = "rActPayload", errorDomain = "rActPayloadErrorDomain",
                                  errorCode = "rActPayloadErrorCode";
inline constexpr std::string_view advertisementData = "rAdvData";
}  // namespace key

std::optional<Bytes> protobufDataFromRequest(const Dictionary& message);
std::optional<Dictionary> requestFromProtobufData(ByteView body);

Dictionary payloadReply(Bytes advertisementPayload, Bytes activityPayload, const Error& error);
Error errorInPayloadReply(const Dictionary& reply);

inline constexpr int qdnLinkType = -1;  // beside the companion link's own types
std::string_view linkTypeName(int type);

}  // namespace kinhop
