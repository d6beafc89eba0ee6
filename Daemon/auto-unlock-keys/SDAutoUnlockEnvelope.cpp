#include "Daemon/auto-unlock-keys/SDAutoUnlockEnvelope.h"

#include <algorithm>

#include "Daemon/auto-unlock-keys/SDAutoUnlockUtilities.h"

namespace envelope {

SDAutoUnlockSessionWrapper forDeviceMessaging(const std::optional<Uuid>& session, const std::optional<Bytes>& payload) {
    SDAutoUnlockSessionWrapper wrapper;
    wrapper.version = plainVersion;
    wrapper.sessionID = SDAutoUnlockDataFromUUID(session.value_or(Uuid()));
    wrapper.payload = payload;
    return wrapper;
}

SDAutoUnlockSessionWrapper forBLE(SDAutoUnlockMessageType type, const Uuid& session, const Bytes& payload) {
    SDAutoUnlockSessionWrapper wrapper = forDeviceMessaging(session, payload);
    wrapper.messageType = type;
    return wrapper;
}

SDAutoUnlockSessionWrapper forPipe(SDAutoUnlockMessageType type, const std::optional<Uuid>& session,
                                   const std::optional<Bytes>& payload) {
    SDAutoUnlockSessionWrapper wrapper;
    wrapper.version = plainVersion;
    wrapper.messageType = type;
    wrapper.payload = payload;
    if (session) wrapper.sessionID = SDAutoUnlockDataFromUUID(*session);
    return wrapper;
}

SDAutoUnlockSessionWrapper pipeAcknowledgement() {
    SDAutoUnlockSessionWrapper wrapper;
    wrapper.messageType = SDAutoUnlockMessageTypePipeACK;
    return wrapper;
}

Result<SDAutoUnlockSessionWrapper> opening(const Uuid& session, const Bytes& linkInfo, std::string_view lockDeviceID,
                                           Route route) {
    const auto sender = Uuid::parse(lockDeviceID);
    if (!sender) return posixError(posix::invalidArgument, "This device has no identifier");
    SDAutoUnlockSessionWrapper wrapper = forBLE(SDAutoUnlockMessageTypeZPLKInfo, session, linkInfo);
    wrapper.senderID = SDAutoUnlockDataFromUUID(*sender);
    if (route == Route::throughProxy) wrapper.useProxy = true;
    return wrapper;
}

std::optional<Uuid> uuidIn(const proto::bytes& field) {
    const Bytes bytes = field.value();
    Uuid uuid;
    if (bytes.size() != uuid.bytes.size()) return std::nullopt;
    std::ranges::copy(bytes, uuid.bytes.begin());
    return uuid;
}

Result<Contents> readFromDeviceMessaging(ByteView data) {
    const auto wrapper = proto::decodeOrEmpty<SDAutoUnlockSessionWrapper>(data);
    if (const auto session = uuidIn(wrapper.sessionID)) return Contents{*session, wrapper.payload.get()};
    return posixError(posix::badMessage,
                      "Incoming message missing info (session = (null), wrapper = " + wrapper.description() +
                          ", data = " + std::to_string(data.size()) + " bytes)");
}

}  // namespace envelope
