#include "platform/wifi/RangingMessages.h"

#include "platform/crypto/KeyedDigest.h"

Bytes ether::ranging::proofOf(ByteView key, ByteView challenge, const DeviceID& initiator, const DeviceID& responder) {
    Bytes message(challenge.begin(), challenge.end());
    for (const DeviceID& device : {initiator, responder}) {
        appendBigEndian(message, device.size(), 1);
        append(message, asBytes(device));
    }
    return hmacSha256(key, message);
}
