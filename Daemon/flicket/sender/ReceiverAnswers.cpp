/*
 * Turns the body of a Discover or Ask answer into a dictionary of known keys, away from the
 * caller's queue. Both kinds pass through the same worker queue and the same filter, and differ
 * only in their lists of keys.
 */
#include "Daemon/flicket/sender/ReceiverAnswers.h"

#include "Daemon/flicket/support/FlicketErrors.h"
#include "Daemon/flicket/support/FlicketProtocol.h"
#include "platform/queues/AskWorker.h"
#include "platform/queues/Program.h"
#include "platform/values/PropertyList.h"
#include "vuvidir/Logs.h"
#include "vuvidir/OperationKeys.h"

namespace {

using Keys = std::initializer_list<std::string_view>;

// Shared through the program, so that answers from different links line up on one queue instead of
// each getting its own.
struct AnswersQueue {
    const std::shared_ptr<Queue> queue = Program::current().makeQueue("com.velmar.flicket.answers-queue");
};

template <class Kind>
void takeValues(Dictionary& taken, const Dictionary& answer, Keys keys, std::string_view complaint) {
    for (const auto key : keys) {
        // A missing key passes this test and is stored as null, so contains() on the result does
        // not tell whether the receiver sent it.
        if (answer.contains(key) && !answer.find<Kind>(key))
            flicket_log.error(complaint);
        else
            taken[key] = answer.at(key);
    }
}

Result<Dictionary> take(const Bytes& body, Keys dataKeys, Keys stringKeys) {
    const Value parsed = TRY(plist::read(body, kFlicketValuesMax));
    const Dictionary* answer = parsed.as<Dictionary>();
    // A valid property list may also be an array or a single value, which has no keys to take.
    if (!answer) {
        flicket_log.error("SDFlicketClient::PropertyListCreateWithData returned invalid dictionary");
        return sharingOperationError(kSFOperationErrorTransferFailed);
    }
    Dictionary taken;
    takeValues<Bytes>(taken, *answer, dataKeys, "SDFlicketClient::storeDataValue value is invalid");
    takeValues<std::string>(taken, *answer, stringKeys, "SDFlicketClient::storeStringValue value is invalid");
    return taken;
}

Result<Dictionary> parseAskReply(const Bytes& body) {
    return take(
        body, {kSFOperationReceiverIconKey, kSFOperationReceiverRecordDataKey, kSFOperationReceiverUserReplyDataKey},
        {kSFOperationReceiverIconHashKey, kSFOperationReceiverModelNameKey, kSFOperationReceiverComputerNameKey});
}

Result<Dictionary> parseDiscoverReply(const Bytes& body) {
    return take(body, {kSFOperationReceiverRecordDataKey, kSFOperationReceiverMediaCapabilitiesKey},
                {kSFOperationReceiverModelNameKey, kSFOperationReceiverComputerNameKey});
}

// The body moves into the task, since the work outlasts this call. `parse` is a plain function and
// so keeps nothing of the caller alive.
Subscription unfold(Bytes body, Result<Dictionary> (*parse)(const Bytes&), AnswerUnfolded done) {
    return askWorker(
        *Program::current().shared<AnswersQueue>()->queue, [body = std::move(body), parse] { return parse(body); },
        std::move(done));
}

}  // namespace

Subscription unfoldDiscoverAnswer(Bytes body, AnswerUnfolded done) {
    return unfold(std::move(body), parseDiscoverReply, std::move(done));
}

Subscription unfoldAskAnswer(Bytes body, AnswerUnfolded done) {
    return unfold(std::move(body), parseAskReply, std::move(done));
}
