/*
 * Defines how envelopes are coded for calls between programs and courierd, and binds both QDN
 * message interfaces to their names and methods.
 */
#include "platform/qdn/CourierProtocol.h"

#include "platform/kondu/Proxy.h"

// An envelope leaves fields out, which another struct may not.
template <>
struct kondu::Coder<ether::Envelope> {
    static Value encode(const ether::Envelope& envelope) { return recordFields::encode(envelope); }
    static std::optional<ether::Envelope> decode(Value& value, const ClassList*) {
        const Dictionary* fields = value.as<Dictionary>();
        // Only a value that is no dictionary is turned down here; a dictionary always yields an
        // envelope.
        return fields ? std::optional(recordFields::decode<ether::Envelope>(*fields)) : std::nullopt;
    }
};

KONDU_INTERFACE(qdn::CourierMessages, "com.velmar.courier.messages", (greet), (serve), (post), (note))

KONDU_INTERFACE(qdn::CourierMessagesClient, "com.velmar.courier.messages.client", (deliver), (handled), (refuse),
                (echo))
