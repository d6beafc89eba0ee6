#include "vuvidir/nearby/Message.h"

#include "platform/values/Binary.h"
#include "platform/values/RecordFields.h"
#include "vuvidir/Errors.h"

namespace nearby {

namespace {

bool isSound(const Message& message, const Value& encoded) {
    return message.kind > Message::Kind::none && message.kind <= Message::Kind::objectRequest &&
           binary::extentOf(encoded).depth <= messageDepthMax && holdsOnlyClasses(encoded, {});
}

}  // namespace

Result<Bytes> Message::write() const {
    const Value encoded = recordFields::encode(*this);
    if (!isSound(*this, encoded)) return SFStatusError(kSFStatusParameter);
    Bytes bytes = binary::encode(encoded);
    if (bytes.size() > messageSizeMax) return SFStatusError(kSFStatusTooLarge);
    return bytes;
}

Result<Message> Message::read(ByteView bytes) {
    const Value encoded = binary::decode(bytes).value_or(Value());
    const Dictionary* fields = encoded.as<Dictionary>();
    Message message = fields ? recordFields::decode<Message>(*fields) : Message();
    if (!isSound(message, encoded)) return SFStatusError(kSFStatusMalformed);
    return message;
}

}  // namespace nearby
