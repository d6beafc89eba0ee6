#pragma once

#include "Daemon/auto-unlock-keys/SDAutoUnlockMessages.h"
#include "platform/values/Result.h"

// Makes and reads the plain envelopes of auto-unlock.
namespace envelope {

inline constexpr std::uint32_t plainVersion = 1;

// The type travels as the device message's own. A message without a session carries the UUID of all zeros.
SDAutoUnlockSessionWrapper forDeviceMessaging(const std::optional<Uuid>& session, const std::optional<Bytes>& payload);

SDAutoUnlockSessionWrapper forBLE(SDAutoUnlockMessageType type, const Uuid& session, const Bytes& payload);

SDAutoUnlockSessionWrapper forPipe(SDAutoUnlockMessageType type, const std::optional<Uuid>& session,
                                   const std::optional<Bytes>& payload);
SDAutoUnlockSessionWrapper pipeAcknowledgement();

enum class Route { direct, throughProxy };

// The message with which a lock opens an attempt. Fails when the lock's device identifier is missing or no UUID.
Result<SDAutoUnlockSessionWrapper> opening(const Uuid& session, const Bytes& linkInfo, std::string_view lockDeviceID,
                                           Route route);

// Of `sessionID` or `senderID`. One of the wrong length counts as missing.
std::optional<Uuid> uuidIn(const proto::bytes& field);

struct Contents {
    Uuid session;
    std::optional<Bytes> payload;
};

// Fails, with the text to log, when the bytes are no envelope or it names no session.
Result<Contents> readFromDeviceMessaging(ByteView data);

}  // namespace envelope
