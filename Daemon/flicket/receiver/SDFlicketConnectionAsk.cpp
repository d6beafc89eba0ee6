/*
 * Takes a "Discover" or an "Ask" from its body to its answer. The body is parsed and its sender
 * judged in work that is kept per address, and processRequest() goes on with the result. A
 * "Discover" is answered with as much about this device as the sender may know; an "Ask" has to
 * pass the checks and get its share of the allowances before the user is asked. An acceptance
 * answers the "Ask", after which files wait for their "Upload" and links run through simulated
 * progress. state_ tells the deferred steps whether they still count.
 */
#include "Daemon/browsing/SDConnectedBrowser.h"
#include "Daemon/flicket/peers/PeerNames.h"
#include "Daemon/flicket/receiver/RequestBodies.h"
#include "Daemon/flicket/receiver/SDFlicketConnection.h"
#include "Daemon/flicket/receiver/SenderChecks.h"
#include "Daemon/flicket/receiver/WorkByAddress.h"
#include "Daemon/flicket/support/CurrentPeers.h"
#include "Daemon/flicket/support/FlicketProtocol.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "Daemon/status/images/ImageHelpers.h"
#include "platform/conversion/MediaConverter.h"
#include "platform/filetypes/Types.h"
#include "platform/values/Footprint.h"
#include "vuvidir/Logs.h"

namespace {

// The file manager needs a moment to show the sender before it is asked about him. Icons that are not decoded by then
// are left out.
constexpr Duration askDelayForClients = 300ms;

// From the acceptance. A sender has only to list its files meanwhile.
constexpr Duration uploadDelayMax = 30s;

// The progress that is shown for links, which have arrived with the "Ask".
constexpr std::int64_t simulatedTotal = 128;
// Five steps, 100 ms apart, take half a second; steps 1 to 3 tell of a remaining time of 1, steps
// 4 and 5 of 0.
constexpr int simulatedSteps = 5, simulatedStepsWithTimeLeft = 3;
constexpr Duration simulatedPause = 100ms;

// Both can take long, and much memory meanwhile.
struct BodyParsing : WorkByAddress {};
// A type of its own, so that icons have a shared instance apart from that of the bodies.
struct IconDecoding : WorkByAddress {};

}  // namespace

// A body beyond kFlicketBodySizeMax comes back as an error and ends in cancelAndDecline().
void SDFlicketConnection::readRequestBody(const Request& request) {
    request->readBody(kFlicketBodySizeMax, queue_, weakly(this, [](SDFlicketConnection& self, Result<Bytes> body) {
                          if (!self.connection_) return;
                          body ? self.parseRequestBody(*std::move(body)) : self.cancelAndDecline(body.error());
                      }));
}

// The work holds the body weakly, so those of senders who have left neither wait in memory nor take its time.
void SDFlicketConnection::parseRequestBody(Bytes body) {
    // The lasting owner of the body: once undecoded_ is cleared or the connection destroyed, the
    // weak pointer below fails, and work that has not begun returns at once.
    undecoded_.push_back(std::make_shared<const Bytes>(std::move(body)));
    struct ReadRequest {
        IncomingTransfer taken;
        JudgedSender sender;
        std::int64_t footprint;
    };
    const auto process = weakly(this, [](SDFlicketConnection& self, ReadRequest& request) {
        if (self.connection_) self.processRequest(std::move(request.taken), request.sender, request.footprint);
    });
    // What the work needs of the connection is copied here, since it must not touch the connection
    // itself. That is left to the task it returns.
    const auto read = [data = std::weak_ptr(undecoded_.back()), process, isAsk = state_ == State::reading,
                       clientTrust = connection_->peerChain()]() -> Task {
        const auto held = data.lock();
        if (!held) return {};
        const Dictionary fields = isAsk ? parseAskRequest(*held) : parseDiscoverRequest(*held);
        // The judging needs the decoded transfer, so the sender is filled in afterwards. The
        // footprint is what AskAllowance is charged with later.
        const auto request = std::make_shared<ReadRequest>(
            ReadRequest{recordFields::decode<IncomingTransfer>(fields), {}, footprintOf(fields)});
        request->sender = (isAsk ? judgeAsker : judgeDiscoverer)(request->taken, clientTrust);
        return [process = process, request]() mutable { process(*request); };
    };
    Program::current().shared<BodyParsing>()->add(connection_->remote.host, read);
}

void SDFlicketConnection::processRequest(IncomingTransfer taken, const JudgedSender& sender, std::int64_t footprint) {
    // From here on undecoded_ holds icons at most, which handleAskRequest() relies on.
    undecoded_.clear();
    transfer_ = std::move(taken);
    if (sender.isTrusted) transfer_.senderEmail = sender.contact;
    transfer_.senderIsMe = sender.isMe;
    if (state_ == State::discovering) return handleDiscoverRequest(sender);
    // Set ahead of the checks, so that a refusal leaves it in place; only a request that has
    // passed them moves on to allowed.
    state_ = State::refused;
    if (!handleAskRequest(sender, footprint)) return silentlyCancelRequest();
    state_ = State::allowed;
    // A pipelined upload has been waiting for this decision.
    if (uploadRequest_) receiveUpload();
}

Allowance::Claimant SDFlicketConnection::claimant() {
    // The drop is put on the queue, so that an allowance can call it in the midst of another
    // sender's claim without closing this connection there and then.
    const Task drop = weakly(this, [](SDFlicketConnection& self) { self.dropUnansweredQuestion(); });
    return {connection_->remote.host, [queue = queue_, drop] { queue->async(drop); }, transfer_.comesFromKnownSender()};
}

template <class Kind>
bool SDFlicketConnection::takeFrom(std::int64_t amount) {
    const Allowance::Claimant claimant = this->claimant();
    const std::shared_ptr<Allowance> allowance = allowanceFor<Kind>(claimant);
    const Allowance::ClaimID claim = allowance->open(claimant);
    // Noted before anything is taken, so that the claim is closed even if take() refuses.
    claims_.emplace_back([allowance, claim] { allowance->close(claim); });
    if (allowance->take(claim, amount)) return true;
    flicket_log.error("SDFlicketConnection::processRequest too much waits for the user");
    return false;
}

// The sender is declined, and to the user it is as if the sender had left.
void SDFlicketConnection::dropUnansweredQuestion() {
    // A drop that was queued just before the acceptance finds the state at accepted and does
    // nothing.
    if (connection_ && (state_ == State::allowed || state_ == State::shown)) didCloseConnection();
}

// For a body that could not be read. The cause goes to the log, while the client is told of an
// invalid argument whatever it was.
void SDFlicketConnection::cancelAndDecline(const Error& cause) {
    flicket_log.error("SDFlicketConnection::cancelAndDecline %@", cause);
    transfer_.error = posixError(posix::invalidArgument);
    const Task tell = [this] { notifyClientOfError(); };
    if (state_ == State::discovering)
        return enqueueResponse(std::exchange(discoverRequest_, nullptr), kFlicketStatusFailed, tell);
    state_ = State::refused;
    respond(std::exchange(askRequest_, nullptr), kFlicketStatusFailed, tell);
    if (uploadRequest_) receiveUpload();
}

void SDFlicketConnection::handleDiscoverRequest(const JudgedSender& sender) {
    const Request request = std::exchange(discoverRequest_, nullptr);
    const Task end = [this] { silentlyCancelRequest(); };
    if (!followDiscoverableMode() || sender.isBlocked) return enqueueResponse(request, kFlicketStatusDeclined, end);
    // Trust has to go both ways: without an identity of its own this device treats the sender like
    // a stranger.
    const bool trusted = sender.isTrusted && monitor_->copyMyVelmarIDSecIdentity();

    // In contacts-only mode a stranger learns the media capabilities and nothing else; otherwise
    // the computer name too. Model name and validation record are for trusted senders.
    Dictionary answer{{kSFOperationReceiverMediaCapabilitiesKey, MediaCapabilities::ofThisDevice().opaqueData()}};
    if (trusted || !contactsOnly_) answer[kSFOperationReceiverComputerNameKey] = monitor_->someComputerName();
    if (trusted) {
        answer[kSFOperationReceiverModelNameKey] = monitor_->modelName();
        const Dictionary record = monitor_->myVelmarIDValidationRecord().value_or(Dictionary{});
        if (const auto* data = record.find<Bytes>(kVelmarIDAccountValidationRecordData))
            answer[kSFOperationReceiverRecordDataKey] = *data;
    }
    sendMessage(request, answer, end, {{std::string(kHTTPHeaderConnection), std::string(kHTTPClose)}});
}

// Answers whether the user is going to be asked.
bool SDFlicketConnection::handleAskRequest(const JudgedSender& sender, std::int64_t footprint) {
    // The reason is for the log; to processRequest() each refusal is the same false.
    const auto refuse = [](const char* reason) {
        flicket_log.error("%{public}s", reason);
        return false;
    };
    if (!followDiscoverableMode()) return refuse("SDFlicketConnection::handleAskRequest not discoverable");
    if (!transfer_.senderID) return refuse("SDFlicketConnection::handleAskRequest senderID is NULL");
    if (transfer_.fileCount() == 0 && transfer_.itemCount() == 0)
        return refuse("SDFlicketConnection::handleAskRequest no files or items");

    transfer_.person = sender.person;
    if (!allowAskRequestFromPerson(sender)) return refuse("Flicket failed to validate Velmar ID certificate of sender");
    if (sender.isBlocked) return refuse("SDFlicketConnection::handleAskRequest sender is blocked");
    // Last, so that nobody gives way to a sender who is refused anyway.
    if (!takeFrom<AskAllowance>(footprint) || !takeFrom<QuestionAllowance>(1)) return false;

    // Nothing is refused from here on, so the sender is not registered anywhere before this point.
    storeSenderProperties(sender);
    adjustPropertiesForStirpics();
    decodeIcon(&IncomingTransfer::fileIcon);
    decodeIcon(&IncomingTransfer::smallFileIcon);
    const Task ask = weakly(this, [](SDFlicketConnection& self) { self.askUser(); });
    // Anything in undecoded_ is an icon that decodeIcon() has just put there. Even without a delay
    // the question goes through the queue: asked directly, it would set the state to shown, and
    // processRequest() would then put it back to allowed, where no acceptance counts.
    if (monitor_->filewellFlicketEnabled() || !undecoded_.empty())
        queue_->after(askDelayForClients, ask);
    else
        queue_->async(ask);
    // Links have arrived already, so the device may sleep while the user decides.
    if (transfer_.fileCount() == 0) idleSleepAssertion_.cancel();
    return true;
}

// Only a client may show it.
void SDFlicketConnection::decodeIcon(std::optional<Bytes> IncomingTransfer::*icon) {
    // The icon leaves the transfer at once and returns if it could be decoded, so an unreadable
    // one is not passed on.
    const auto data = std::exchange(transfer_.*icon, std::nullopt);
    if (!data || clientBundleID.empty()) return;
    undecoded_.push_back(std::make_shared<const Bytes>(*data));
    // An icon that is ready after askUser() has run is too late and is dropped.
    const auto keep = weakly(this, [icon](SDFlicketConnection& self, const Bytes& sound) {
        if (self.state_ == State::allowed) self.transfer_.*icon = sound;
    });
    const auto decode = [keep, data = std::weak_ptr(undecoded_.back())]() -> Task {
        const auto held = data.lock();
        if (held && createImageWithJPEG2000Data(*held)) return std::bind(keep, *held);
        if (held) flicket_log.error("SDFlicketConnection::createImageWithJPEG2000Data returned NULL");
        return {};
    };
    Program::current().shared<IconDecoding>()->add(connection_->remote.host, decode);
}

// A sender with a contact has to be trusted even when everyone may send; one without a contact
// passes unless only contacts may.
bool SDFlicketConnection::allowAskRequestFromPerson(const JudgedSender& sender) const {
    if (!sender.person) {
        flicket_log.error("SDFlicketConnection::allowAskRequestFromPerson person is NULL");
        return false;
    }
    if (sender.contact) return sender.isTrusted;
    if (contactsOnly_) flicket_log.error("SDFlicketConnection::allowAskRequestFromPerson velmarID is NULL");
    return !contactsOnly_;
}

void SDFlicketConnection::storeSenderProperties(const JudgedSender& sender) {
    const SFNodeRef& person = transfer_.person;
    if (!monitor_->filewellFlicketEnabled()) {
        transfer_.senderIcon = person->iconData.empty() ? copyIconDataForContact(std::nullopt) : person->iconData;
    } else {
        const auto connected = SDConnectedBrowser::sharedBrowser();
        connected->addFlicketPerson(person);
        untilStop_.emplace_back([connected, person] { connected->removeFlicketPerson(person); });
    }
    transfer_.senderAddress = connection_->remote.host;
    // disableAutoAccept() outweighs both reasons, the sender being the user's own device and the
    // preference to accept everything.
    if (!monitor_->disableAutoAccept() && (sender.isMe || monitor_->alwaysAutoAccept())) transfer_.autoAccept = true;
}

void SDFlicketConnection::adjustPropertiesForStirpics() {
    if (!transfer_.files) return;
    for (Value& entry : *transfer_.files) {
        Dictionary& file = *entry.as<Dictionary>();
        const std::string type = file.get(kSFOperationFileTypeKey, "");
        if (type == types::folder && SFIsStirpics(type)) file[kSFOperationFileTypeKey] = kFileTypeStirpic;
    }
}

void SDFlicketConnection::askUser() {
    undecoded_.clear();
    // During the delay the connection may have been stopped or the transfer may have ended.
    if (!connection_ || SFOperationEventIsTerminal(lastEvent_)) return;
    state_ = State::shown;

    const auto beamingQueue = flicketQueue();
    // Each suspend() needs its resume(), which is why the counterpart goes into untilStop_ right
    // away, whatever way the transfer ends.
    beamingQueue->suspend();
    addCurrentPeerInfo(transfer_.properties(), this);
    untilStop_.emplace_back([beamingQueue, owner = this] {
        removeCurrentPeerInfo(owner);
        beamingQueue->resume();
    });
    notifyClientForEvent(kSFOperationEventAskUser);
}

void SDFlicketConnection::handleAcceptance() {
    // An acceptance that comes before the question is shown, or a second one, changes nothing.
    if (state_ != State::shown || !askRequest_) return;
    const Request request = std::exchange(askRequest_, nullptr);
    // No upload will report the arrival of links, so an empty one is reported before accept().
    if (transfer_.fileCount() == 0) std::ignore = incoming_->arrived({});
    if (const Error error = incoming_->accept().error()) {
        state_ = State::refused;
        transfer_.error = error;
        // Nothing may follow: a pipelined upload can have its 200 waiting behind it.
        return respond(
            request, kFlicketStatusFailed, [this] { notifyClientOfError(); }, {}, {}, Then::end);
    }

    state_ = State::accepted;
    // What the user has accepted counts against no allowance any more.
    claims_.clear();
    connection_->markWanted();
    Dictionary answer{{kSFOperationReceiverModelNameKey, monitor_->modelName()},
                      {kSFOperationReceiverComputerNameKey, monitor_->someComputerName()}};
    if (transfer_.userReplyData) answer[kSFOperationReceiverUserReplyDataKey] = *transfer_.userReplyData;
    sendMessage(request, answer, [this] { didSendAskResponse(); });
    notifyClientForEvent(kSFOperationEventPreprocess);
}

void SDFlicketConnection::didSendAskResponse() {
    if (transfer_.error) return notifyClientOfError();  // of an upload that came behind the question
    // From now on fileZipper() passes progress on to the client.
    startTime_ = queue_->engine.now();
    if (transfer_.fileCount() == 0) {
        state_ = State::finishing;
        // finishOperation() reads the total without a check, so there has to be one.
        if (transfer_.totalBytes.value_or(0) == 0) transfer_.totalBytes = simulatedTotal;
        finishOperation(1);
        return notifyClientForEvent(kSFOperationEventStarted);
    }
    // An upload that came behind the question needs no limit for its beginning.
    if (!uploadRequest_) uploadLimit_.arm(uploadDelayMax);
    notifyClientForEvent(kSFOperationEventStarted);
    // The started event was the last to carry them. Links have returned above and keep theirs to
    // the end.
    transfer_.fileIcon.reset();
    transfer_.smallFileIcon.reset();
}

void SDFlicketConnection::finishOperation(int step) {
    queue_->after(simulatedPause, weakly(this, [step](SDFlicketConnection& self) {
                      // Dividing first keeps large totals from overflowing, and the second term
                      // spreads the remainder. For 128 at step 2 that is 25 * 2 + 3 * 2 / 5 = 51;
                      // step 5 gives exactly 128.
                      const std::int64_t total = *self.transfer_.totalBytes;
                      self.transfer_.progress = {
                          {kSFOperationBytesCopiedKey,
                           total / simulatedSteps * step + total % simulatedSteps * step / simulatedSteps},
                          {kSFOperationTimeRemainingKey, step <= simulatedStepsWithTimeLeft ? 1 : 0}};
                      self.notifyClientForEvent(kSFOperationEventProgress);
                      if (step < simulatedSteps) return self.finishOperation(step + 1);
                      self.notifyClientForEvent(kSFOperationEventFinished);
                  }));
}
