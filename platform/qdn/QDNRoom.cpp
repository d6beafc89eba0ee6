/*
 * Recognises three errors as a lack of room, comparing domain and code only, so their texts may
 * change freely.
 */
#include "platform/qdn/QDNRoom.h"

#include <algorithm>

#include "platform/ether/Envelope.h"
#include "platform/qdn/QDNMessage.h"

bool QDNFoundNoRoom(const Error& error) {
    const Error noRoom[] = {QDNError(QDNRefusal::noSpace), QDNSendError(ether::Outcome::noSpace),
                            QDNSendError(ether::Outcome::notStored)};
    return std::ranges::any_of(noRoom, [&](const Error& each) { return error.is(each.domain, each.code); });
}
