/*
 * Sends one batch to one receiver through a transfer operation and tells the user how it goes. The
 * constructor configures and starts the operation, whose events then drive the rest through
 * handle. askedAt_, acceptedAt_ and progressAt_ record how far the transfer came, and the messages
 * about timeouts and failures are chosen by them. Success, failure and timeout lead to end, which
 * stops the operation and the timers, prints the outcome and queues the call to ended_.
 */
#include "tools/beam/BatchSend.h"

#include <algorithm>
#include <cmath>

#include "platform/log/Log.h"
#include "platform/queues/Device.h"
#include "platform/queues/Engine.h"
#include "platform/urls/Urls.h"
#include "platform/values/Archive.h"
#include "tools/beam/ConversionTexts.h"
#include "tools/beam/NearbyDevices.h"
#include "tools/beam/Texts.h"
#include "tools/cli/News.h"
#include "tools/cli/Terminal.h"
#include "vuvidir/Errors.h"

namespace {

// The daemon would go on trying for almost half an hour.
constexpr Duration reachTimeMax = 30s;
constexpr Duration answerHintDelay = 10s;
// The daemon does not tell its clients why a transfer failed, but gives up a question after this long.
constexpr Duration answerTimeMax = 115s;
// One whose answers make no sense is asked again and again.
constexpr Duration questionsTimeMax = 4min;

Instant now() { return Device::current().engine.now(); }

}  // namespace

// The operation and both timers call back through this, so the object must neither move nor go
// away while they can still fire.
BatchSend::BatchSend(Batch batch, Batch::Contents contents, const SFNodeRef& receiver, const std::string& app,
                     Ended ended)
    : batch_(std::move(batch)),
      contents_(contents),
      receiver_(deviceText(*receiver)),
      ended_(std::move(ended)),
      toConvert_(filesToConvert(batch_.files, *receiver)),
      limit_(SFMainQueue(), [this] { end(askedAt_ ? noAnswerText() : receiver_ + " could not be reached."); }),
      isAlwaysSeen_(!isStranger(*receiver)),
      hint_(SFMainQueue(),
            [this] {
                Terminal::current()->print(receiver_ + " has not answered yet. Is \"beam receive\" running there?");
            }),
      operation_(kSFOperationKindSender, std::bind_front(&BatchSend::handle, this)) {
    // With files to convert, the offer is announced at the connecting event instead, once the
    // converted names and sizes can be told.
    if (toConvert_.empty()) tellOfOffer();
    if (!app.empty()) operation_.setProperty(app, kSFOperationBundleIDKey);
    operation_.setProperty(receiver, kSFOperationNodeKey);
    operation_.setProperty(Dictionary{{kSFOperationItemsKey, batch_.urls()}}, kSFOperationItemsKey);
    operation_.setProperty(Device::current().random.uuid().text(), kSFOperationSessionIDKey);
    if (contents_.bytes > 0) operation_.setProperty(contents_.bytes, kSFOperationAnnouncedBytesKey);
    operation_.resume();
}

void BatchSend::handle(SFOperationEvent event, const Dictionary& results) {
    // Set anew at each event, so results without the key make it false again.
    hasArrived_ = results.get(kSFOperationHasArrivedKey, false);
    switch (event) {
        case kSFOperationEventConverting:
            if (!toConvert_.empty())
                Terminal::current()->print(convertingText(std::exchange(toConvert_, {}), receiver_));
            return;
        case kSFOperationEventConnecting:
            // Comes first because it updates the files and the size that tellOfOffer prints.
            tellOfConversions(results);
            tellOfOffer();
            // Connecting again after a question must not replace the longer limit with 30 seconds.
            if (!askedAt_) limit_.arm(reachTimeMax);
            return;
        case kSFOperationEventWaitForAnswer:
            if (!askedAt_) limit_.arm(questionsTimeMax);
            if (!askedAt_ && isAlwaysSeen_) hint_.arm(answerHintDelay);
            // Moves on to the latest question, from which failureText measures its 115 seconds,
            // while the limit keeps running from the first. It must follow both checks above,
            // which know the first question by this being unset.
            askedAt_ = now();
            return;
        case kSFOperationEventPreprocess:
            limit_.cancel();
            hint_.cancel();
            if (!std::exchange(acceptedAt_, now())) Terminal::current()->print(receiver_ + " accepted.");
            return;
        case kSFOperationEventProgress:
            if (batch_.files.empty()) return;
            progress_.show(results);
            progressAt_ = now();
            return;
        case kSFOperationEventFinished:
            return finish(SFLeftOutItems::decode(results.get(kSFOperationLeftOutKey, Dictionary{})));
        case kSFOperationEventCancelled:
            // A cancellation before any acceptance counts as a refusal. Passwords have gone along
            // with the question by then, so a refusal does not keep them from the receiver.
            return end(acceptedAt_ ? formatText("Stopped at %d %%: cancelled there, or the connection was lost.",
                                                progress_.percent())
                                   : formatText("%s did not accept %s%s.", receiver_, offered_.text(),
                                                batch_.hasPassword() ? ", but can read what was asked about" : ""));
        case kSFOperationEventErrorOccurred:
            return end(failureText(unarchive<Error>(results.at(kSFOperationErrorKey)).value_or(Error{})));
        default: return;
    }
}

void BatchSend::tellOfConversions(const Dictionary& results) {
    for (const std::string& line : notConvertedLines(results)) Terminal::current()->print(line);
    const Dictionary converted = results.get(kSFOperationConvertedKey, Dictionary{});
    if (converted.empty() || toldOfOffer_) return;
    // A file without a converted copy keeps its own path.
    for (Path& file : offered_.files) file = pathOfFileURL(converted.get(fileURLForPath(file), "")).value_or(file);
    // The size told is that of the copies: a 3 MB picture that became 5 MB is offered as 5 MB. If
    // they cannot be surveyed, the size of the originals is used.
    offeredBytes_ = offered_.survey().valueOr(contents_).bytes;
}

void BatchSend::tellOfOffer() {
    if (!std::exchange(toldOfOffer_, true))
        Terminal::current()->print(formatText("Asking %s to accept %s.%s", receiver_, offerText(),
                                              batch_.hasPassword() ? " Passwords go along with the question." : ""));
}

void BatchSend::finish(const SFLeftOutItems& leftOut) {
    if (leftOut.count > 0)
        return end(formatText("%s has only a part of %s. %s could not be read: %s", receiver_, batch_.text(),
                              countText(leftOut.count, "item"), namesText(leftOut)),
                   Arrived::part);
    // What became less before the daemon read it is missed by nobody else. What was moved away since has arrived.
    const auto present = batch_.survey();
    // Compares the originals with the contents given to the constructor. If 3 entries have become
    // 2, the receiver may lack one. Growth is not reported, and a survey that fails does not count
    // as a loss.
    if (present && (present->entries < contents_.entries || present->bytes < contents_.bytes))
        return end(
            formatText("%s may have only a part of %s, which changed while it was sent.", receiver_, batch_.text()),
            Arrived::part);
    // Shows at least one second: 0.3 rounds to 0 and becomes 1, while 2.6 becomes 3.
    const long seconds = std::max(1L, std::lround(toSeconds(now() - acceptedAt_.value_or(now()))));
    const std::string figures = formatText(" (%s in %s)", sizeText(offeredBytes_), countText(seconds, "second"));
    end(formatText("Done. %s has %s%s.", receiver_, offered_.text(), batch_.files.empty() ? "" : figures),
        Arrived::all);
}

// The first match gives the text, so a lost daemon and a lack of space come before whatever the
// stage of the transfer would suggest.
std::string BatchSend::failureText(const Error& error) const {
    if (error.is(osStatusDomain, kSFStatusNoConnection)) {
        const Error deviceStop = deviceStopError();  // which has ended the daemon before us
        return "Stopped: " + (deviceStop ? deviceStop.text : statusText(error.code)) + ".";
    }
    if (error.is(SFOperationErrorDomain, kSFOperationErrorNotEnoughSpace))
        return formatText("%s has too little free space for %s. Nothing was kept there.", receiver_, offerText());
    if (acceptedAt_) {
        const auto present = batch_.survey();
        const bool hasShrunk = present && present->bytes < contents_.bytes;
        const bool isCutOff = progressAt_ && now() - *progressAt_ >= answerTimeMax;
        // Shrunken files are named before a lost connection. If they are unchanged, 120 seconds
        // without progress are told as a lost connection, but after 60 the error's own text is
        // shown.
        return formatText("Stopped at %d %%. %s", progress_.percent(),
                          hasShrunk  ? batch_.text() + " became smaller while it was sent."
                          : isCutOff ? "The connection was lost."
                                     : error.text);
    }
    // A failure sooner after the latest question falls through to the error's own text.
    if (askedAt_ && now() - *askedAt_ >= answerTimeMax) return noAnswerText();
    if (!askedAt_ && batch_.hasPassword())
        return formatText("%s did not get %s. A password goes only to a contact, and only --as com.velmar.Preferences.",
                          receiver_, batch_.text());
    return formatText("%s did not get %s. %s", receiver_, batch_.text(), error.text);
}

// The answer may have been a yes, on a connection that was lost with it.
std::string BatchSend::noAnswerText() const { return "No answer came from " + receiver_ + "."; }

std::string BatchSend::interruptedText() const {
    return hasArrived_ ? formatText("Too late: %s has %s already.", receiver_, offered_.text()) : "Cancelled.";
}

std::string BatchSend::offerText() const {
    return batch_.files.empty() ? batch_.text() : offered_.text() + " (" + sizeText(offeredBytes_) + ")";
}

void BatchSend::end(std::string_view text, Arrived arrived) {
    operation_.cancel();
    limit_.cancel();
    hint_.cancel();
    progress_.end();
    arrived == Arrived::all ? Terminal::current()->print(text) : Terminal::current()->printError(text);
    // bind_front copies ended_, and the queue runs the copy later, so it does not depend on this
    // object still being there.
    SFMainQueue()->async(std::bind_front(ended_, arrived));
}
