/*
 * Turns pairing packets into binary dictionaries and back, and computes the digest that shows
 * knowledge of a key.
 */
#include "platform/bluetooth/PeripheralPackets.h"

#include "platform/crypto/KeyedDigest.h"
#include "platform/values/Binary.h"

namespace bluetooth {

Bytes PeripheralPacket::encode() const { return binary::encode(recordFields::encode(*this)); }

PeripheralPacket PeripheralPacket::decode(ByteView packet) {
    const Value value = binary::decode(packet).value_or(Value());
    return recordFields::decode<PeripheralPacket>(value.to<Dictionary>().value_or(Dictionary()));
}

Bytes PeripheralPacket::proofOf(const PairingKey& key, Step step, ByteView challenge) {
    // One step byte, four passkey bytes, then the challenge: with the step inside, a proof for
    // `answer` does not fit `paired`.
    Bytes message{static_cast<std::uint8_t>(step)};
    appendLittleEndian(message, key.passkey.value_or(UINT32_MAX), 4);
    message.insert(message.end(), challenge.begin(), challenge.end());
    return hmacSha256(key.temporaryKey, message);
}

}  // namespace bluetooth
