/*
 * Carries one send to a Lessonet target, from start to its conclusion. start publishes the
 * progress, builds the kit's operation and runs it in the background; the kit's news comes back on
 * the main queue, where the handlers copy it into progress_ and results_ and pass events to the
 * delegate. Success, cancellation and failure all leave through conclude, which ends the guard on
 * late kit tasks and lets go of the operation.
 */
#include "Daemon/browsing/LessonetSend.h"

#include "Daemon/flicket/support/FlicketErrors.h"
#include "Daemon/status/images/ImageHelpers.h"
#include "platform/queues/Program.h"
#include "platform/values/Archive.h"
#include "platform/values/Json.h"
#include "vuvidir/Logs.h"

namespace {

constexpr std::string_view gatheryErrorDomain = "Gathery";

std::string_view yesOrNo(bool given) { return given ? "yes" : "no"; }

GYKData previewOf(const Value& icon) {
    const auto image = icon.as<Bytes>() ? createImageWithData(*icon.as<Bytes>()) : std::nullopt;
    return image ? copyImageData(*image).value_or(Bytes{}) : Bytes{};
}

}  // namespace

// Text that is not JSON comes back unchanged, so "Homework" stays as it is. JSON that is not a
// dictionary, such as [1], gives nothing, and a dictionary gives its main subject.
std::optional<std::string> convertAdvancedDescriptionToSimple(const std::string& description) {
    const Result<Value> parsed = json::read(description);
    if (!parsed) return description;
    const Dictionary* subjects = parsed->as<Dictionary>();
    if (!subjects) return {};
    browser_log.debug("App provided JSON: %@", *subjects);
    return subjects->at("SFFlicketActivitySubjectMain").to<std::string>();
}

// The queue is looked up now, in the caller's program, and not on whatever thread the kit calls
// from. The guard is applied inside the queued task, so the lifetime counts when the task runs and
// not when the kit posted it.
GYKQueue mainQueueForKit(const Lifetime& lifetime) {
    const GYKQueue run = lifetime.guard([](const Task& task) { task(); });
    return
        [queue = Program::current().mainQueue, run](Task task) { queue->async(std::bind_front(run, std::move(task))); };
}

LessonetSend::LessonetSend(std::string personID, std::string clientBundleID, Dictionary properties, Delegate delegate)
    : personID_(std::move(personID)),
      clientBundleID_(std::move(clientBundleID)),
      results_(std::move(properties)),
      delegate_(std::move(delegate)) {}

std::string LessonetSend::operationNameForPersonID(const std::string& personID, const std::string& sessionID,
                                                   const std::string& clientBundleID) {
    return personID + '_' + sessionID + '_' + clientBundleID;
}

std::string LessonetSend::name() const {
    return operationNameForPersonID(personID_, results_.get(kSFOperationSessionIDKey, ""), clientBundleID_);
}

void LessonetSend::start(GYKShareTarget* target, const Array& items, Task concluded) {
    Program& program = Program::current();
    // Kept before anything can fail, since fail ends in conclude, which calls it, possibly before
    // start has returned.
    concluded_ = std::move(concluded);
    progress_->setCancellationHandler(std::bind_front(mainQueueForKit(running_), Task([this] { cancel(); })));
    progress_->publish(
        {.bundleID = clientBundleID_, .sessionID = results_.get(kSFOperationSessionIDKey, ""), .personID = personID_});
    progress_->setTransferState(Progress::TransferState::waiting);

    if (target && !items.empty() && !results_.empty() && !personID_.empty() && !clientBundleID_.empty() && delegate_)
        operation_ = makeOperation(*target, items);
    if (!operation_) {
        browser_log.error(
            "failed send via lessonet: shareTarget %{public}s, items.count %{public}s, _properties.count %{public}s, "
            "self.personID %{public}s, _clientBundleID %{public}s, _delegate %{public}s",
            yesOrNo(target), yesOrNo(!items.empty()), yesOrNo(!results_.empty()), yesOrNo(!personID_.empty()),
            yesOrNo(!clientBundleID_.empty()), yesOrNo(delegate_ != nullptr));
        return fail({});
    }

    operation_->name = name();
    const GYKQueue queue = mainQueueForKit(running_);
    const auto handler = [this](auto member) { return weakly(this, std::mem_fn(member)); };
    // The handlers are added before the operation runs, or its start could pass unheard.
    operation_->addTarget(handler(&LessonetSend::operationStarted), GYKSendOperation::started, queue);
    operation_->addTarget(handler(&LessonetSend::operationMadeProgress), GYKSendOperation::madeProgress, queue);
    operation_->addTarget(handler(&LessonetSend::operationEnded), GYKSendOperation::ended, queue);
    // The task holds its own reference to the operation, because conclude may drop operation_
    // while run is still at work.
    program.background(
        [&engine = program.engine, operation = operation_] { engine.blocking([&] { operation->run(); }); });
}

std::shared_ptr<GYKSendOperation> LessonetSend::makeOperation(GYKShareTarget& target, const Array& items) {
    // The preview is read before the icons are erased, which keeps them out of the results given
    // to the delegate.
    GYKData preview = previewOf(results_.at(kSFOperationFileIconKey));
    results_.erase(kSFOperationFileIconKey);
    results_.erase(kSFOperationSmallFileIconKey);
    browser_log.notice("SDLessonetBrowser sending %d item(s) to %@", items.size(), personID_);

    auto description = results_.at(kSFOperationItemsDescriptionKey).to<std::string>();
    // Only for an instructor is the description taken apart; other targets get the text as the
    // client gave it.
    if (description && target.isInstructor) description = convertAdvancedDescriptionToSimple(*description);
    results_.merge({{kSFOperationFilesCopiedKey, 0},
                    {kSFOperationReceiverCompositeNameKey, target.displayName},
                    {kSFOperationReceiverFirstNameKey, target.displayName},
                    {kSFOperationReceiverLastNameKey, target.displayName},
                    {kSFOperationReceiverComputerNameKey, target.secondaryName},
                    {kSFOperationReceiverModelNameKey, "Lessonet"},
                    {kSFOperationReceiverIDKey, target.identifier}});
    return target.operationToSendItems(textsIn(items), clientBundleID_, std::move(description), std::move(preview));
}

// Only asks the kit; the send concludes later, when operationEnded sees cancelledBySender. Before
// there is an operation, it does nothing.
void LessonetSend::cancel() {
    if (operation_) operation_->cancel();
}

void LessonetSend::copyUnitCounts() {
    progress_->setTotalUnitCount(operation_->totalUnitCount());
    progress_->setCompletedUnitCount(operation_->completedUnitCount());
}

void LessonetSend::operationStarted() {
    progress_->setTransferState(Progress::TransferState::transferring);
    copyUnitCounts();
    browser_log.notice("SDLessonetBrowser started send operation to %@", personID_);
    for (const auto event : {kSFOperationEventConnecting, kSFOperationEventWaitForAnswer, kSFOperationEventPreprocess})
        delegate_(event, results_);
}

void LessonetSend::operationMadeProgress() {
    copyUnitCounts();
    const std::int64_t completed = progress_->completedUnitCount(), total = progress_->totalUnitCount();
    browser_log.debug("SDLessonetBrowser send operation to %@ progress %ld/%ld", personID_, completed, total);
    // The total marks that the delegate has heard of the start. If the first report is 40 of 100,
    // it gets the started event with total 100 and then progress with 40; later reports bring
    // progress only.
    if (!results_.contains(kSFOperationTotalBytesKey)) {
        results_.merge({{kSFOperationTotalBytesKey, total}, {kSFOperationUseZip, 0}});
        delegate_(kSFOperationEventStarted, results_);
    }
    results_.merge({{kSFOperationBytesCopiedKey, completed}, {kSFOperationTimeRemainingKey, 0}});
    delegate_(kSFOperationEventProgress, results_);
}

// A receiver's cancel concludes as cancelled, but the sender's own concludes as finished, like a
// success; only the log tells these two apart. Other codes fail.
void LessonetSend::operationEnded() {
    const std::optional<GYKError> error = operation_->error();
    if (error && error->code == GYKError::cancelledByReceiver) {
        browser_log.notice("SDLessonetBrowser receiver cancelled send operation to %@", personID_);
        progress_->setTransferState(Progress::TransferState::cancelled);
        return conclude(kSFOperationEventCancelled);
    }
    if (error && error->code != GYKError::cancelledBySender) {
        const Error cause{std::string(gatheryErrorDomain), error->code, error->text};
        browser_log.error("SDLessonetBrowser failed send operation to %@ (%@)", personID_, cause);
        return fail(cause);
    }
    browser_log.notice(error ? "SDLessonetBrowser sender cancelled send operation to %@"
                             : "SDLessonetBrowser finished send operation to %@",
                       personID_);
    progress_->setTransferState(Progress::TransferState::finished);
    conclude(kSFOperationEventFinished);
}

void LessonetSend::fail(const Error& cause) {
    const Error error = asSharingOperationError(cause);
    results_[kSFOperationErrorKey] = archive(error);
    progress_->markFailed(error.text);
    conclude(kSFOperationEventErrorOccurred);
}

void LessonetSend::conclude(SFOperationEvent event) {
    // running_ goes first, so that kit tasks still queued cannot reach the operation that is
    // dropped next. concluded_ comes last, when the delegate has its final event and the progress
    // is no longer published.
    running_.reset();
    operation_.reset();
    if (delegate_) delegate_(event, results_);
    progress_->unpublish();
    concluded_();
}
