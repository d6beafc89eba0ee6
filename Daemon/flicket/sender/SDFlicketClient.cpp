/*
 * Carries one send from the offered items to its closing event. start() sorts the items and has
 * them validated, itemsValidated() adds what is known of the receiver and calls send(), and send()
 * opens the transaction and lets the link resolve. From then on the link's callbacks drive the
 * client, and their outcomes pass through notifyClientForEvent(), which keeps progress, last event
 * and results in step. A Lessonet receiver branches off after validation: the Lessonet browser
 * does the sending and readyToSend_ stays false. stop() takes everything down and can be repeated,
 * and neither start() nor send() does anything after it.
 */
#include "Daemon/flicket/sender/SDFlicketClient.h"

#include "Daemon/browsing/BrowsingNames.h"
#include "Daemon/browsing/SDConnectedBrowser.h"
#include "Daemon/browsing/SDLessonetBrowser.h"
#include "Daemon/browsing/SDServerBrowser.h"
#include "Daemon/flicket/peers/ReceiverFlags.h"
#include "Daemon/flicket/sender/TransferInteraction.h"
#include "Daemon/flicket/support/FilesCopied.h"
#include "Daemon/flicket/support/FlicketErrors.h"
#include "Daemon/flicket/support/FlicketProtocol.h"
#include "Daemon/metrics/FlicketMetrics.h"
#include "Daemon/status/IdleSleep.h"
#include "Daemon/status/Preferences.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "Daemon/status/StatusNames.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/queues/Device.h"
#include "platform/queues/Engine.h"
#include "platform/queues/Program.h"
#include "platform/values/Archive.h"
#include "vuvidir/Logs.h"
#include "vuvidir/NodeKinds.h"

namespace {

constexpr ReceiverLink::Limits sendLimits{.requestTime = 120s, .failures = 10};
// The count is raised before it is compared, so failures 1 to 4 are tried again and the fifth is
// reported as an authentication failure.
constexpr int triesBeforeIdentifiedMax = 5;  // within eleven seconds
constexpr Duration assertionReleaseDelay = 3s;
// A receiver that serves anew, say under another name, is back by then.
constexpr Duration absenceMax = 5s;

// Whether the receiver went away, which is all that a sender sees of a cancel over there.
bool shouldCancelTransferForError(const Error& error) {
    return error.is(networkingErrorDomain, networkingError::cannotParseBody) ||
           error.is(networkingErrorDomain, networkingError::cannotParseResponse) ||
           error.is(urlErrorDomain, urlError::connectionLost) ||
           error.is(urlErrorDomain, urlError::bodyStreamExhausted) || error.is(posix::domain, posix::connectionReset);
}

// Lets the metrics tell an app without a bundle ID from one that has an ID.
std::optional<std::string> unlessEmpty(const std::string& text) {
    return text.empty() ? std::nullopt : std::optional(text);
}

std::optional<Bytes> takeIcon(Dictionary& properties, std::string_view key) {
    // The icon leaves the properties because they are copied into the results of nearly every
    // event.
    auto icon = properties.at(key).to<Bytes>();
    properties.erase(key);
    return icon;
}

}  // namespace

SDFlicketClient::SDFlicketClient(const SFNode& person, Array items)
    : queue_(Program::current().mainQueue),
      monitor_(SDStatusMonitor::sharedMonitor()),
      person_(person),
      items_(std::move(items)),
      departure_(queue_, [this] { fail(receiverHasLeftError()); }) {
    // The observers and the departure timer call back through a bare this. They must not outlive
    // the client, so stop() drops them and the destructor calls stop().
    const auto center = NotificationCenter::current();
    observers_.push_back(center->observeOn(queue_, kStatusSystemWillSleep, [this](const Notification&) {
        fail(sharingOperationError(kSFOperationErrorSystemSleep));
    }));
    observers_.push_back(center->observeOn(queue_, kStatusWirelessPowerChanged, [this](const Notification&) {
        // The notice tells only of a change, so the monitor is asked for the state. Switching
        // wireless on does not disturb the send.
        if (!monitor_->wirelessEnabled()) fail(sharingOperationError(kSFOperationErrorWirelessDisabled));
    }));
    observers_.push_back(center->observeOn(queue_, kBrowsingFlicketChanged,
                                           [this](const Notification&) { lookWhetherReceiverHasLeft(); }));
}

SDFlicketClient::~SDFlicketClient() { stop(); }

void SDFlicketClient::setProperty(const Value& value, std::string_view key) {
    if (value.isNull())
        properties_.erase(key);
    else
        properties_[key] = value;
}

void SDFlicketClient::start() {
    queue_->assertCurrent();
    if (cancelled_) return;
    // A failure below reaches the delegate before start() returns, and the delegate may release
    // the client. This reference keeps it alive until the end of the function.
    const auto self = shared_from_this();
    link_.emplace(person_, kFlicketOperationAsk, sendLimits, linkEvents());
    outgoing_.emplace(person_, app, properties_);
    if (const auto split = outgoing_->splitOutFileURLs(items_); !split) {
        flicket_log.error("SDFlicketClient::splitOutFileURLs failed");
        return fail(split.error());
    }
    startSending();
}

ReceiverLink::Events SDFlicketClient::linkEvents() {
    // A broken connection goes to didFail(), which may still ask the link for another try, while
    // failed goes straight to fail() and ends the send.
    return {.resolved = weakly(this, std::mem_fn(&SDFlicketClient::ask)),
            .trusted = weakly(this, [](auto& self) { self.notifyClientForEvent(kSFOperationEventWaitForAnswer); }),
            .declined = weakly(this, [](auto& self) { self.notifyClientForEvent(kSFOperationEventCancelled); }),
            .broken = weakly(this, std::mem_fn(&SDFlicketClient::didFail)),
            .failed = weakly(this, std::mem_fn(&SDFlicketClient::fail)),
            .retry = weakly(this, [](auto& self) { self.link_->resolve(); })};
}

void SDFlicketClient::startSending() {
    // Either the client publishes progress itself, with stop() handed along as the callback, or
    // the delegate is told to show it. For a Lessonet receiver it is the delegate even when
    // shouldPublishProgress is set.
    if (shouldPublishProgress && !person_.hasKind(kSFNodeKindLessonet))
        progress_.publish("SDFlicketClient::startPublishingProgress", app.bundleID, properties_, personID(),
                          weakly(this, std::mem_fn(&SDFlicketClient::stop)));
    else if (const auto session = delegate.lock())
        session->startProgress();

    // An empty list is only logged here. It still goes through validation, whose result decides
    // how the send continues.
    if (items_.empty())
        flicket_log.error("SDFlicketClient::validateFlicketItems _items is empty or NULL");
    else  // a link may hold a password, so only their number
        flicket_log.notice("Validating items to send %@", items_.size());
    outgoing_->validateFlicketItems(weakly(this, std::mem_fn(&SDFlicketClient::conversionBegan)),
                                    weakly(this, std::mem_fn(&SDFlicketClient::itemsValidated)));
}

void SDFlicketClient::conversionBegan(std::shared_ptr<Progress> conversion) {
    if (shouldPublishProgress)
        progress_.addConversion(std::move(conversion), [this] { notifyClientForEvent(kSFOperationEventConverting); });
    else if (const auto session = delegate.lock())
        session->handleConversionProgress(std::move(conversion));
}

void SDFlicketClient::itemsValidated(const Error& error) {
    if (error) return fail(error);
    if (shouldPublishProgress) {
        const auto connected = SDConnectedBrowser::sharedBrowser();
        const SFNodeRef node = SFNodeCreateCopy(person_);
        connected->addFlicketPerson(node);
        // Adding and removing use the same copied node, and stop() cancels the subscription, so
        // the person is listed only while this client is at work.
        connectedPerson_ = Subscription([connected, node] { connected->removeFlicketPerson(node); });
    }
    storeReceiverProperties();
    // Both the receiver and the local setting have to allow block zip, otherwise compressionType_
    // stays empty.
    if (receiverSupportsBlockZip(person_) && monitor_->enableBlockZip())
        compressionType_ = kHTTPCompressionTypeBlockZip;

    const bool lessonet = person_.hasKind(kSFNodeKindLessonet);
    // This comes before the icons are taken out, so the Lessonet browser gets properties that
    // still contain them.
    if (lessonet) startSendingLessonet();
    fileIcon_ = takeIcon(properties_, kSFOperationFileIconKey);
    smallFileIcon_ = takeIcon(properties_, kSFOperationSmallFileIconKey);
    // For a Lessonet receiver the send() below returns false at once, so no transaction, browsing
    // or power assertion is begun for it.
    readyToSend_ = !lessonet;
    send();
}

void SDFlicketClient::storeReceiverProperties() {
    // Empty text leaves the key alone, so a value set earlier through setProperty() survives.
    const auto store = [this](std::string_view key, const std::string& text) {
        if (!text.empty()) properties_[key] = text;
    };
    store(kSFOperationReceiverIDKey, person_.serviceName);
    store(kSFOperationReceiverComputerNameKey, person_.computerName);
    const bool verified = !person_.velmarID.empty() && monitor_->verifiedIdentityForVelmarID(person_.velmarID);
    // The flag is written in both cases, but the person's names go into the properties only when
    // the identity is verified.
    properties_[kSFOperationVerifiableIdentityKey] = verified;
    if (!verified) return;
    store(kSFOperationReceiverLastNameKey, person_.lastName);
    store(kSFOperationReceiverFirstNameKey, person_.firstName);
    store(kSFOperationReceiverCompositeNameKey, person_.displayName);
}

void SDFlicketClient::startSendingLessonet() {
    const auto lessonet = SDLessonetBrowser::sharedBrowser();
    // The session ID has to be settled before the cancel task is bound, since bind_front stores
    // its own copy. A caller's ID is kept, and the same one serves for sending and cancelling.
    if (!properties_.contains(kSFOperationSessionIDKey))
        properties_[kSFOperationSessionIDKey] = Device::current().random.uuid().text();
    cancelSendingLessonet_ = std::bind_front(&SDLessonetBrowser::cancelSendingItemsToPersonWithID, lessonet, personID(),
                                             properties_.get(kSFOperationSessionIDKey, ""), app.bundleID);
    const auto report = [](SDFlicketClient& self, SFOperationEvent event, const Dictionary& results) {
        // After a closing event there is nothing left to cancel, so stop() must not find the task.
        // These events bypass notifyClientForEvent(), so lastEvent_ does not change with them.
        if (SFOperationEventIsTerminal(event)) self.cancelSendingLessonet_ = nullptr;
        if (const auto receiver = self.delegate.lock(); receiver && !self.cancelled_)
            receiver->flicketClient(nullptr, event, results);
    };
    const Array& otherStuff = outgoing_->otherStuff();
    lessonet->startSendingItems(otherStuff.empty() ? outgoing_->fileURLs() : otherStuff, properties_, personID(),
                                app.bundleID, weakly(this, report));
}

bool SDFlicketClient::send() {
    queue_->assertCurrent();
    if (!readyToSend_ || transactionStarted_ || cancelled_) return false;
    const auto self = shared_from_this();
    flicket_log.notice("Start transaction");
    // Set before the delegate hears of Connecting, so a send() called from inside that event
    // returns false instead of opening a second transaction.
    transactionStarted_ = true;
    monitor_->flicketTransactionBegin();
    wakeReceiver();
    SDServerBrowser::sharedBrowser()->incrementTransfersInitiated();
    powerAssertionID_ = preventIdleSleepAssertion("Flicket");
    notifyClientForEvent(kSFOperationEventConnecting, outgoing_ ? outgoing_->conversionResults() : Dictionary());
    // The delegate may have called stop() during the Connecting event, and then the link is
    // already gone.
    if (link_) link_->resolve();
    // Looks once now that lastEvent_ is Connecting. A receiver that was missing beforehand might
    // cause no further browsing notice to start the timer.
    lookWhetherReceiverHasLeft();
    return true;
}

void SDFlicketClient::wakeReceiver() {
    const auto browser = SDServerBrowser::sharedBrowser();
    const std::string domain(kSFLocalDomain);
    browser->startFlicketBrowsing(domain, app.peer, properties_.get(kSFOperationSessionIDKey, ""));
    browsing_ = Subscription([=] { browser->stopFlicketBrowsing(domain); });
}

// Its address may still be known, and then each attempt to connect would be followed by a later one.
void SDFlicketClient::lookWhetherReceiverHasLeft() {
    const bool isConnecting = lastEvent_ == kSFOperationEventConnecting;
    // A receiver that is back, or a client past Connecting, cancels the wait. An armed timer is
    // left running, so further notices do not extend it: missing at 0 s with another notice at 3 s
    // still fails at 5 s.
    if (!isConnecting || !SDServerBrowser::sharedBrowser()->missesReceiver(person_)) return departure_.cancel();
    if (!departure_.armed()) departure_.arm(absenceMax);
}

void SDFlicketClient::stop() {
    // Set before anything is taken down, so that whatever calls back meanwhile finds hasEnded()
    // true and reports nothing.
    cancelled_ = true;
    observers_.clear();
    link_.reset();
    departure_.cancel();
    browsing_.cancel();
    // The zipper loses its delegate before it is released, so it has no client to report to if it
    // lives on elsewhere.
    if (zipper_) zipper_->delegate.reset();
    zipper_.reset();
    // The member is emptied before the task runs, so a nested or later stop() cannot cancel twice.
    if (const Task cancel = std::exchange(cancelSendingLessonet_, nullptr)) cancel();
    connectedPerson_.cancel();
    outgoing_.reset();
    // The exchange pairs each begin with exactly one end. The task holds the monitor and not this,
    // because stop() also runs in the destructor and the client may be gone by then.
    if (std::exchange(transactionStarted_, false))
        queue_->async([monitor = monitor_] { monitor->flicketTransactionEnd(); });
    releaseIdleSleepAssertion();
}

void SDFlicketClient::releaseIdleSleepAssertion() {
    // Zero means that no assertion is held, so a second call returns early. The delayed release
    // needs only the number and does not depend on the client.
    const PowerAssertionID assertion = std::exchange(powerAssertionID_, 0);
    if (!assertion) return;
    flicket_log.notice("Power assertion released");
    queue_->after(assertionReleaseDelay, [assertion] { PowerAssertions::current()->release(assertion); });
}

// Where there was no upload to watch, the app still gets a short progress to show.
void SDFlicketClient::finishOperation() {
    constexpr std::int64_t totalOfNothing = 128, secondsRemaining[] = {1, 1, 1, 0, 0};
    constexpr std::int64_t steps = std::ssize(secondsRemaining);
    constexpr Duration stepDuration = 100ms, closingPause = 500ms;

    // A total that is already known is kept, and only a zero is replaced, so the steps below have
    // something to divide.
    std::int64_t total = properties_.get(kSFOperationTotalBytesKey, std::int64_t{0});
    if (total == 0) properties_[kSFOperationTotalBytesKey] = total = totalOfNothing;
    properties_[kSFOperationHasArrivedKey] = true;
    const auto report = [this](Duration delay, SFOperationEvent event, Dictionary property = {}) {
        queue_->after(delay, weakly(this, [=](SDFlicketClient& self) { self.notifyClientForEvent(event, property); }));
    };
    // With a total of 128 the five steps report 25, 51, 76, 102 and 128 bytes at 100 ms intervals.
    // Multiplying before dividing makes the last step hit the total exactly. Finished follows 500
    // ms later, one second after the call.
    for (std::int64_t step = 1; step <= steps; ++step)
        report(step * stepDuration, kSFOperationEventProgress,
               {{kSFOperationBytesCopiedKey, total * step / steps},
                {kSFOperationTimeRemainingKey, secondsRemaining[step - 1]}});
    report(steps * stepDuration + closingPause, kSFOperationEventFinished);
    // Written last but delivered first, since the reports above wait on the queue. If the client
    // ends in between, notifyClientForEvent() drops the rest.
    notifyClientForEvent(kSFOperationEventStarted);
}

void SDFlicketClient::didFail(const Error& error) {
    if (hasEnded()) return;
    if (shouldCancelTransferForError(error)) {
        flicket_log.notice("Connection to %@ canceled (%@)", person_.serviceName, error);
        return notifyClientForEvent(kSFOperationEventCancelled);
    }
    logFlicketInterfaceFailure(disableZPLK());
    flicket_log.error("Connection to %@ failed (%@)", person_.serviceName, error);
    // A receiver that was killed is still announced. The browser hides it, and probes it at its own pace.
    if (error.underlying().is(posix::domain, posix::connectionRefused))
        SDServerBrowser::sharedBrowser()->connectionRefused(person_);
    if (error.is(urlErrorDomain, urlError::cannotConnect)) return link_->retry(error);
    if (!error.is(urlErrorDomain, urlError::serverCertificateUntrusted)) return fail(error);
    // A daemon that has just started does not know the user's contacts until its browser has met them.
    if (!monitor_->verifiedIdentityForVelmarID(person_.velmarID) && ++triesBeforeIdentified_ < triesBeforeIdentifiedMax)
        return link_->retry(error);
    // Reached with an untrusted certificate, either when the identity is known and so another try
    // would not help, or when the tries have run out.
    fail(sharingOperationError(kSFOperationErrorAuthenticationFailed,
                               person_.secondaryName.empty() ? person_.displayName : person_.secondaryName));
}

void SDFlicketClient::fail(const Error& error) {
    // The first closing event wins: a later error is neither recorded nor reported.
    if (hasEnded()) return;
    const Error reported = asSharingOperationError(error);
    flicket_log.error("Request to %@ ended with %@, caused by %@", personID(), reported, reported.underlying());
    recordFailure(reported);
    notifyClientForEvent(kSFOperationEventErrorOccurred, {{kSFOperationErrorKey, archive(reported)}});
}

void SDFlicketClient::notifyClientForEvent(SFOperationEvent event, const Dictionary& property) {
    if (hasEnded()) return;
    // The delegate may drop its last reference while it handles the event, and stop() may release
    // others.
    const auto self = shared_from_this();
    if (event == kSFOperationEventProgress) {
        // Progress values are stored in properties_ first and reach the delegate through the copy
        // below. A null value removes its key.
        for (const auto key : {kSFOperationBytesCopiedKey, kSFOperationTimeRemainingKey})
            setProperty(property.at(key), key);
        storeFilesCopied(properties_, property);
    }
    // Connecting carries just the property passed in and Converting carries nothing. The other
    // events get a copy of properties_, to which an error adds its own entry.
    const bool withProperties = event != kSFOperationEventConnecting && event != kSFOperationEventConverting;
    Dictionary results = withProperties ? properties_ : Dictionary();
    if (event == kSFOperationEventErrorOccurred || event == kSFOperationEventConnecting) results.merge(property);

    progress_.follow(event, results);
    lastEvent_ = event;
    // Any other event means that the receiver has been reached or the send is over, so neither the
    // wait for its return nor the browsing that keeps it awake is needed.
    if (event != kSFOperationEventConnecting) {
        departure_.cancel();
        browsing_.cancel();
    }
    // Success is recorded before the delegate is told, because the delegate may stop the client
    // and recordSuccess() still reads outgoing_.
    if (event == kSFOperationEventFinished) recordSuccess();
    // Finished is not among these: what the client still holds then goes with a later stop() or
    // with the destructor.
    if (event == kSFOperationEventCancelled || event == kSFOperationEventErrorOccurred) stop();
    if (const auto receiver = delegate.lock()) receiver->flicketClient(this, event, results);
}

void SDFlicketClient::recordSuccess() const {
    donateTransferInteractionToBrennick(app.bundleID, person_, outgoing_->files(), outgoing_->otherStuff());
    logFileTransferTypes(outgoing_->files());
    logFileTransferSucceeded(unlessEmpty(app.bundleID),
                             properties_.at(kSFOperationReceiverModelNameKey).to<std::string>(), TransferSide::sender,
                             monitor_->legacyModeEnabled(), getTransferRate());
    logFilesTransferredCount(TransferSide::sender, static_cast<std::int32_t>(items_.size()));
    SDServerBrowser::sharedBrowser()->incrementTransfersCompleted();
}

void SDFlicketClient::recordFailure(const Error& error) const {
    // Leaves outgoing_ alone, since a failure can come before start() has created it: the sleep
    // and wireless observers are active from the constructor on.
    logFileTransferFailed(unlessEmpty(app.bundleID), properties_.at(kSFOperationReceiverModelNameKey).to<std::string>(),
                          TransferSide::sender, error, monitor_->legacyModeEnabled());
}

double SDFlicketClient::getTransferRate() const {
    // Without a start time the duration counts as zero and the rate is reported as 0, which also
    // avoids a division by zero. 50,000,000 bytes in 4 seconds give 12,500,000.
    const double seconds = startTime_ ? toSeconds(queue_->engine.now() - *startTime_) : 0;
    return seconds > 0 ? properties_.get(kSFOperationTotalBytesKey, 0.0) / seconds : 0;
}
