/*
 * Stores a push as a letter in a spool, limits what waits for one receiver and topic, and turns a
 * stored payload back into a dictionary.
 */
#include "platform/push/PushQueue.h"

#include <algorithm>

#include "platform/queues/Random.h"
#include "platform/values/Binary.h"

namespace push {

using ether::Letter;

Result<void> enqueue(ether::Spool& spool, const Destination& destination, const Dictionary& userInfo, Random& random) {
    const Bytes payload = binary::encode(Value(userInfo));
    if (payload.size() > userInfoSizeMax) return posixError(posix::messageTooLong, "the push is too large");
    const auto waiting = spool.where(
        [&](const Letter& letter) { return letter.to == destination.receiver && letter.topic == destination.topic; });
    const auto equal = std::ranges::find_if(waiting, [&](const Letter* letter) {
        // The sizes are compared first, so that only payloads of equal length are read.
        return letter->size == payload.size() && spool.payloadOf(*letter) == payload;
    });

    ether::Spool::Changes changes;
    // Equality is looked at before the limit: with 64 waiting, a repeated push removes its twin
    // and not the oldest as well.
    if (equal != waiting.end())
        changes.remove(**equal);
    else if (waiting.size() >= waitingMax)
        changes.remove(*waiting.front());
    Letter letter{{.key = random.uuid().text(), .to = destination.receiver, .topic = destination.topic}};
    letter.account = destination.account;
    changes.add(std::move(letter), payload);
    if (!spool.commit(std::move(changes))) return posixError(posix::inputOutput, "the push cannot be stored");
    return {};
}

Dictionary userInfoIn(ByteView payload) {
    // Bytes that do not decode, or that hold something other than a dictionary, give an empty
    // dictionary.
    return binary::decode(payload).value_or(Value()).to<Dictionary>().value_or(Dictionary());
}

}  // namespace push
