#include "Daemon/kinhop/KinhopMessages.h"

#include "platform/values/PropertyList.h"
#include "vuvidir/Logs.h"

namespace kinhop {

std::optional<Bytes> protobufDataFromRequest(const Dictionary& message) {
    Dictionary versioned{{"version", 1}};
    versioned.merge(message);
    Result<Bytes> body = plist::write(versioned);
    if (body) return *std::move(body);
    kinhop_log.error("Could not encode protobuf data from %@ (%@)", versioned, body.error());
    return {};
}

std::optional<Dictionary> requestFromProtobufData(ByteView body) {
    Result<Dictionary> message = plist::readDictionary(body);
    if (message) return *std::move(message);
    kinhop_log.error("Could not decode protobuf data (%@)", message.error());
    return {};
}

Dictionary payloadReply(Bytes advertisementPayload, Bytes activityPayload, const Error& error) {
    Dictionary reply{{key::advertisementPayload, std::move(advertisementPayload)},
                     {key::activityPayload, std::move(activityPayload)}};
    if (error) reply.merge({{key::errorDomain, error.domain}, {key::errorCode, error.code}});
    return reply;
}

Error errorInPayloadReply(const Dictionary& reply) {
    const Error error{reply.get(key::errorDomain, ""), reply.get(key::errorCode, std::int64_t{0})};
    return error ? error : Error();
}

std::string_view linkTypeName(int type) {
    constexpr std::string_view names[] = {"Unknown", "BLE",  "BTPipe", "IP",     "ZPLK", "NAN",
                                          "WiFi",    "Enet", "USB",    "Direct", "Cloud"};
    return type >= 0 && type < std::ssize(names) ? names[type] : "?";
}

}  // namespace kinhop
