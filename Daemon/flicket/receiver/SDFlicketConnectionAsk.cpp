#include "Daemon/browsing/SDConnectedBrowser.h"
#include "Daemon/flicket/peers/FlicketID.h"
#include "Daemon/flicket/peers/PeerNames.h"
#include "Daemon/flicket/receiver/RequestBodies.h"
#include "Daemon/flicket/receiver/SDFlicketConnection.h"
#include "Daemon/flicket/receiver/SenderChecks.h"
#include "Daemon/flicket/receiver/WorkByAddress.h"
#include "Daemon/flicket/support/FlicketProtocol.h"
#include "Daemon/flicket/support/FlicketUtilities.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "Daemon/status/images/ImageHelpers.h"
#include "platform/conversion/MediaConverter.h"
#include "platform/filetypes/Types.h"
#include "vuvidir/Logs.h"

namespace {

// The file manager needs a moment to show the sender before it is asked about him. Icons that are not decoded by then
// are left out.
constexpr Duration askDelayForClients = 300ms;

// From the acceptance. A sender has only to list its files meanwhile.
constexpr Duration uploadDelayMax = 30s;

// The progress that is shown for links, which have arrived with the "Ask".
constexpr std::int64_t simulatedTotal = 128;
constexpr int simulatedSteps = 5, simulatedStepsWithTimeLeft = 3;
constexpr Duration simulatedPause = 100ms;

// Both can take long, and much memory meanwhile.
struct BodyParsing : WorkByAddress {};
struct IconDecoding : WorkByAddress {};

}  // namespace

void SDFlicketConnection::readRequestBody(const Request& request) {
    request->readBody(kFlicketBodySizeMax, queue_, weakly(this, [](SDFlicketConnection& self, Result<Bytes> body) {
                          if (!self.connection_) return;
                          body ? self.parseRequestBody(*std::move(body)) : self.cancelAndDecline(body.error());
                      }));
}

// The work holds the body weakly, so those of senders who have left neither wait in memory nor take its time.
void SDFlicketConnection::parseRequestBody(Bytes body) {
    requestData_ = std::make_shared<const Bytes>(std::move(body));
    const auto process = weakly(this, [](SDFlicketConnection& self, const Dictionary& taken) {
        if (self.connection_) self.processRequest(taken);
    });
    const auto parse = [data = std::weak_ptr(requestData_), process,
                        parse = discover_ ? parseDiscoverRequest : parseAskRequest] {
        const auto held = data.lock();
        return held ? Task(std::bind(process, parse(*held))) : Task();
    };
    Program::current().shared<BodyParsing>()->add(connection_->remote.host, parse);
}

void SDFlicketConnection::processRequest(const Dictionary& taken) {
    requestData_.reset();
    if (discover_) {
        properties_.merge(taken);
        return handleDiscoverRequest();
    }

    askState_ = AskState::refused;
    properties_.merge(taken);
    if (!handleAskRequest(footprintOf(taken))) return silentlyCancelRequest();
    askState_ = AskState::allowed;
    if (uploadRequest_) receiveUpload();
}

Allowance::Claimant SDFlicketConnection::claimant() {
    const Task drop = weakly(this, [](SDFlicketConnection& self) { self.dropUnansweredQuestion(); });
    return {connection_->remote.host, [queue = queue_, drop] { queue->async(drop); }};
}

bool SDFlicketConnection::takeFrom(const std::shared_ptr<Allowance>& allowance, std::int64_t amount) {
    const Allowance::ClaimID claim = allowance->open(claimant());
    claims_.emplace_back([allowance, claim] { allowance->close(claim); });
    if (allowance->take(claim, amount)) return true;
    flicket_log.error("SDFlicketConnection::processRequest too much waits for the user");
    return false;
}

// The sender is declined, and to the user it is as if the sender had left.
void SDFlicketConnection::dropUnansweredQuestion() {
    if (connection_ && (askState_ == AskState::allowed || askState_ == AskState::shown)) didCloseConnection();
}

void SDFlicketConnection::cancelAndDecline(const Error& cause) {
    flicket_log.error("SDFlicketConnection::cancelAndDecline %@", cause);
    storeError(posixError(posix::invalidArgument));
    if (discover_) return enqueueResponse(std::exchange(discoverRequest_, nullptr), kFlicketStatusFailed);
    askState_ = AskState::refused;
    connection_->respond(std::exchange(askRequest_, nullptr), kFlicketStatusFailed);
    if (uploadRequest_) receiveUpload();
}

SenderChecks SDFlicketConnection::senderChecks() const {
    return {properties_.get(kSFOperationSenderRecordDataKey, Bytes{}), connection_->peerChain()};
}

bool SDFlicketConnection::verifySender(const SenderChecks& sender, const std::string& emailOrPhone) {
    if (!sender.senderIsTrusted(emailOrPhone)) return false;
    properties_[kSFOperationSenderEmailKey] = emailOrPhone;
    properties_[kSFOperationVerifiableIdentityKey] = true;
    return true;
}

void SDFlicketConnection::handleDiscoverRequest() {
    const Request request = std::exchange(discoverRequest_, nullptr);
    if (!followDiscoverableMode()) return enqueueResponse(request, kFlicketStatusDeclined);
    const SenderChecks sender = senderChecks();
    const auto contact = sender.resolveContact();
    if (contact && sender.senderIsBlocked()) return enqueueResponse(request, kFlicketStatusDeclined);
    const bool trusted = contact && verifySender(sender, *contact) && monitor_->copyMyVelmarIDSecIdentity();

    Dictionary answer{{kSFOperationReceiverMediaCapabilitiesKey, MediaCapabilities::ofThisDevice().opaqueData()}};
    if (trusted || !contactsOnly_) answer[kSFOperationReceiverComputerNameKey] = monitor_->someComputerName();
    if (trusted) {
        answer[kSFOperationReceiverModelNameKey] = monitor_->modelName();
        const Dictionary record = monitor_->myVelmarIDValidationRecord().value_or(Dictionary{});
        if (const auto* data = record.find<Bytes>(kVelmarIDAccountValidationRecordData))
            answer[kSFOperationReceiverRecordDataKey] = *data;
    }
    sendMessage(request, answer, {{std::string(kHTTPHeaderConnection), std::string(kHTTPClose)}});
}

// Answers whether the user is going to be asked.
bool SDFlicketConnection::handleAskRequest(std::int64_t footprint) {
    const auto refuse = [](const char* reason) {
        flicket_log.error("%{public}s", reason);
        return false;
    };
    if (!followDiscoverableMode()) return refuse("SDFlicketConnection::handleAskRequest not discoverable");
    if (!properties_.contains(kSFOperationSenderIDKey))
        return refuse("SDFlicketConnection::handleAskRequest senderID is NULL");
    if (countOf(kSFOperationFilesKey) == 0 && countOf(kSFOperationItemsKey) == 0)
        return refuse("SDFlicketConnection::handleAskRequest no files or items");

    const SenderChecks sender = senderChecks();
    person_ = createPersonForAskRequest(sender);
    if (!allowAskRequestFromPerson(sender)) return refuse("Flicket failed to validate Velmar ID certificate of sender");
    if (sender.senderIsBlocked()) return refuse("SDFlicketConnection::handleAskRequest sender is blocked");
    // Last, so that nobody gives way to a sender who is refused anyway.
    Program& program = queue_->program;
    if (!takeFrom(program.shared<AskAllowance>(), footprint) || !takeFrom(program.shared<QuestionAllowance>(), 1))
        return false;

    storeSenderProperties(sender);
    adjustPropertiesForStirpics();
    decodeIcons();
    const Task ask = weakly(this, [](SDFlicketConnection& self) { self.askUser(); });
    if (monitor_->filewellFlicketEnabled() || !undecodedIcons_.empty())
        queue_->after(askDelayForClients, ask);
    else
        queue_->async(ask);
    if (countOf(kSFOperationFilesKey) == 0) releaseIdleSleepAssertion();
    return true;
}

// Only a client may show them.
void SDFlicketConnection::decodeIcons() {
    for (const auto key : {kSFOperationFileIconKey, kSFOperationSmallFileIconKey}) {
        const Bytes* data = properties_.find<Bytes>(key);
        if (data && !clientBundleID.empty()) {
            undecodedIcons_.push_back(std::make_shared<const Bytes>(*data));
            const auto keep = weakly(this, [key](SDFlicketConnection& self, const Bytes& icon) {
                if (self.askState_ == AskState::allowed) self.properties_[key] = icon;
            });
            const auto decode = [keep, icon = std::weak_ptr(undecodedIcons_.back())] {
                const auto held = icon.lock();
                if (held && createImageWithJPEG2000Data(*held)) return Task(std::bind(keep, *held));
                if (held) flicket_log.error("SDFlicketConnection::createImageWithJPEG2000Data returned NULL");
                return Task();
            };
            Program::current().shared<IconDecoding>()->add(connection_->remote.host, decode);
        }
        properties_.erase(key);
    }
}

SFNodeRef SDFlicketConnection::createPersonForAskRequest(const SenderChecks& sender) const {
    const std::string senderID = properties_.get(kSFOperationSenderIDKey, "");
    const std::string computerName = properties_.get(kSFOperationSenderComputerNameKey, "");
    if (!validFlicketID(senderID)) {
        flicket_log.error("SDFlicketConnection::createPersonForAskRequest validFlicketID(%@) returned NO", senderID);
        return nullptr;
    }
    if (computerName.empty()) {
        flicket_log.error("SDFlicketConnection::createPersonForAskRequest computerName is invalid");
        return nullptr;
    }

    const SFNodeRef person = SFNodeCreate(computerName, senderID);
    if (monitor_->copyMyVelmarIDSecIdentity()) {
        if (!sender.clientTrust.empty()) person->model = properties_.get(kSFOperationSenderModelNameKey, "");
        sender.resolveContact(person.get());
    }
    person->flags = kFlicketFlagsOfSender;
    SFNodeAddKind(*person, kSFNodeKindPerson);
    SFNodeAddKind(*person, kSFNodeKindHallonet);
    person->domain = kFlicketServiceDomain;
    person->serviceName = senderID;
    person->computerName = computerName;
    setDisplayNamesAndIconForNode(*person, {}, {}, Vibrant::no);
    return person;
}

bool SDFlicketConnection::allowAskRequestFromPerson(const SenderChecks& sender) {
    if (!person_) {
        flicket_log.error("SDFlicketConnection::allowAskRequestFromPerson person is NULL");
        return false;
    }
    if (!person_->velmarID.empty()) return verifySender(sender, person_->velmarID);
    if (contactsOnly_) flicket_log.error("SDFlicketConnection::allowAskRequestFromPerson velmarID is NULL");
    return !contactsOnly_;
}

void SDFlicketConnection::storeSenderProperties(const SenderChecks& sender) {
    if (!monitor_->filewellFlicketEnabled()) {
        const auto icon = person_->iconData.empty() ? copyIconDataForContact(std::nullopt) : person_->iconData;
        if (icon) properties_[kSFOperationSenderIconKey] = *icon;
    } else {
        const auto connected = SDConnectedBrowser::sharedBrowser();
        connected->addFlicketPerson(person_);
        connectedEntry_ = Subscription([connected, person = person_] { connected->removeFlicketPerson(person); });
    }

    for (const auto& [key, name] : {std::pair(kSFOperationSenderLastNameKey, person_->lastName),
                                    std::pair(kSFOperationSenderFirstNameKey, person_->firstName),
                                    std::pair(kSFOperationSenderCompositeNameKey, person_->displayName)})
        if (!name.empty()) properties_[key] = name;
    properties_[kSFOperationSenderNodeKey] = person_;
    properties_[kSFOperationSenderAddressKey] = connection_->remote.host;

    const bool isMe = sender.senderIsMe();
    if (!monitor_->disableAutoAccept() && (isMe || monitor_->alwaysAutoAccept()))
        properties_[kSFOperationAutoAcceptKey] = true;
    properties_[kSFOperationSenderIsMeKey] = isMe;
}

void SDFlicketConnection::adjustPropertiesForStirpics() {
    if (countOf(kSFOperationFilesKey) == 0) return;
    for (Value& entry : *properties_[kSFOperationFilesKey].as<Array>()) {
        Dictionary& file = *entry.as<Dictionary>();
        const std::string type = file.get(kSFOperationFileTypeKey, "");
        if (type == types::folder && SFIsStirpics(type)) file[kSFOperationFileTypeKey] = kFileTypeStirpic;
    }
}

void SDFlicketConnection::askUser() {
    undecodedIcons_.clear();
    if (!connection_ || SFOperationEventIsTerminal(lastEvent_)) return;
    askState_ = AskState::shown;

    const auto beamingQueue = flicketQueue();
    beamingQueue->suspend();
    addCurrentPeerInfo(properties_, this);
    queueSuspension_ = Subscription([beamingQueue, owner = this] {
        removeCurrentPeerInfo(owner);
        beamingQueue->resume();
    });
    notifyClientForEvent(kSFOperationEventAskUser);
}

void SDFlicketConnection::handleAcceptance() {
    if (askState_ != AskState::shown || !askRequest_) return;
    const Request request = std::exchange(askRequest_, nullptr);
    if (!destination_) {
        storeError(posixError(posix::notPermitted));
        return connection_->respond(request, kFlicketStatusFailed);
    }
    if (!keepItemsIfWhole()) return connection_->respond(request, kFlicketStatusFailed, {}, {}, Then::end);

    askState_ = AskState::accepted;
    claims_.clear();
    connection_->markWanted();
    if (zipper_) zipper_->setUserAccepted();
    Dictionary answer{{kSFOperationReceiverModelNameKey, monitor_->modelName()},
                      {kSFOperationReceiverComputerNameKey, monitor_->someComputerName()}};
    if (const auto* reply = properties_.find<Bytes>(kSFOperationReceiverUserReplyDataKey))
        answer[kSFOperationReceiverUserReplyDataKey] = *reply;
    sendMessage(request, answer, {});
    notifyClientForEvent(kSFOperationEventPreprocess);
}

void SDFlicketConnection::didSendAskResponse() {
    startTime_ = queue_->engine.now();
    if (countOf(kSFOperationFilesKey) == 0) {
        delayedFinish_ = true;
        if (properties_.get(kSFOperationTotalBytesKey, std::int64_t{0}) == 0)
            properties_[kSFOperationTotalBytesKey] = simulatedTotal;
        finishOperation(1);
        return notifyClientForEvent(kSFOperationEventStarted);
    }
    if (!upload_) uploadLimit_.arm(uploadDelayMax);
    notifyClientForEvent(kSFOperationEventStarted);
    properties_.erase(kSFOperationSmallFileIconKey);
    properties_.erase(kSFOperationFileIconKey);
}

void SDFlicketConnection::finishOperation(int step) {
    queue_->after(simulatedPause, weakly(this, [step](SDFlicketConnection& self) {
                      const auto total = self.properties_.get(kSFOperationTotalBytesKey, simulatedTotal);
                      self.properties_[kSFOperationBytesCopiedKey] =
                          total / simulatedSteps * step + total % simulatedSteps * step / simulatedSteps;
                      self.properties_[kSFOperationTimeRemainingKey] = step <= simulatedStepsWithTimeLeft ? 1 : 0;
                      self.notifyClientForEvent(kSFOperationEventProgress);
                      if (step < simulatedSteps) return self.finishOperation(step + 1);
                      self.notifyClientForEvent(kSFOperationEventFinished);
                  }));
}
