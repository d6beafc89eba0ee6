/*
 * Turns a message into bytes and back by way of its record fields, and holds both directions to
 * the same rules on kind, depth and classes.
 */
#include "vuvidir/nearby/Message.h"

#include "platform/values/Binary.h"
#include "platform/values/RecordFields.h"
#include "vuvidir/Errors.h"

namespace nearby {

namespace {

// The kind is compared with both ends of the enum because a decoded one is whatever number the
// peer sent.
bool isSound(const Message& message, const Value& encoded, const binary::Extent& extent) {
    return message.kind > Message::Kind::none && message.kind <= Message::Kind::objectRequest &&
           extent.depth <= messageDepthMax && holdsOnlyClasses(encoded, {});
}

}  // namespace

Result<Bytes> Message::write() const {
    const Value encoded = recordFields::encode(*this);
    const binary::Extent extent = binary::extentOf(encoded);
    if (!isSound(*this, encoded, extent)) return SFStatusError(kSFStatusParameter);
    if (extent.size > messageSizeMax || extent.values > messageValuesMax) return SFStatusError(kSFStatusTooLarge);
    return binary::encode(encoded);
}

Result<Message> Message::read(ByteView bytes) {
    // The value limit applies during decoding. Bytes that do not decode, or are no dictionary,
    // leave a default message, whose kind none fails the check below.
    const Value encoded = binary::decode(bytes, messageValuesMax).value_or(Value());
    const Dictionary* fields = encoded.as<Dictionary>();
    Message message = fields ? recordFields::decode<Message>(*fields) : Message();
    if (!isSound(message, encoded, binary::extentOf(encoded))) return SFStatusError(kSFStatusMalformed);
    return message;
}

}  // namespace nearby
