#include "Daemon/flicket/sender/SDFlicketSession.h"

#include <algorithm>

#include "Daemon/browsing/BrowsingNames.h"
#include "Daemon/browsing/SDServerBrowser.h"
#include "Daemon/flicket/peers/PeerNames.h"
#include "Daemon/flicket/support/FlicketErrors.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/queues/Program.h"
#include "platform/settings/ManagedFacts.h"
#include "platform/values/Archive.h"
#include "vuvidir/Logs.h"
#include "vuvidir/NodeKinds.h"

namespace {

// The log tells only roughly how much was sent.
void logSignposts(SFOperationEvent event, const Dictionary& results) {
    constexpr std::int64_t sizeStep = 102400;
    if (event == kSFOperationEventStarted) {
        const std::int64_t total = results.get(kSFOperationTotalBytesKey, std::int64_t{0});
        flicket_log.info("Begin TransferTime");
        flicket_log.info("Begin TransferTimeBytes totalBytes=%lld", total - total % sizeStep);
    } else if (event == kSFOperationEventFinished) {
        flicket_log.info("End TransferTime enableTelemetry=YES ");
        flicket_log.info("End TransferTimeBytes enableTelemetry=YES ");
    }
}

}  // namespace

void SDFlicketSession::setProperty(const Value& value, std::string_view key) {
    if (value.isNull())
        properties_.erase(key);
    else
        properties_[key] = value;
}

void SDFlicketSession::start() {
    Program::current().mainQueue->assertCurrent();
    const auto self = shared_from_this();
    managementObserver_ =
        Facts().observe(facts::beamingAllowed, Program::current().mainQueue, [this] { endIfForbidden(); });
    if (endIfForbidden()) return;
    if (!person_.siblingNodes) return addClientForNode(person_)->start();
    if (person_.siblingNodes->empty()) {
        const Error nobody = asSharingOperationError(posixError(posix::invalidArgument));
        return flicketClient(nullptr, kSFOperationEventErrorOccurred, {{kSFOperationErrorKey, archive(nobody)}});
    }

    serversObserver_ = NotificationCenter::current()->observeOn(Program::current().mainQueue, kBrowsingFlicketChanged,
                                                                [this](const Notification&) { serversChanged(); });
    // All are there before the first can fail, so that it is not taken for the last.
    for (const SFNodeRef& device : *person_.siblingNodes) addClientForNode(*device);
    for (const auto& added : std::vector(flicketClients_)) added->start();
}

// What was accepted arrives all the same. A lesson is allowed by itself.
bool SDFlicketSession::endIfForbidden() {
    if (Facts().get(facts::beamingAllowed) || person_.hasKind(kSFNodeKindLessonet) ||
        SFOperationEventIsTerminal(lastEvent_) || std::ranges::any_of(flicketClients_, &SDFlicketClient::wasAccepted))
        return false;
    const auto self = shared_from_this();
    stop();
    flicketClient(nullptr, kSFOperationEventErrorOccurred, {{kSFOperationErrorKey, archive(beamingNotAllowedError())}});
    return true;
}

std::shared_ptr<SDFlicketClient> SDFlicketSession::addClientForNode(const SFNode& node) {
    const auto added = std::make_shared<SDFlicketClient>(node, items_);
    for (const auto key : {kSFOperationFileIconKey, kSFOperationSessionIDKey, kSFOperationSmallFileIconKey,
                           kSFOperationItemsDescriptionKey, kSFOperationAnnouncedBytesKey})
        added->setProperty(properties_.at(key), key);
    added->app = {.bundleID = clientBundleID, .peer = client};
    added->shouldPublishProgress = !person_.siblingNodes;
    added->delegate = std::static_pointer_cast<SDFlicketSession>(shared_from_this());
    flicketClients_.push_back(added);
    return added;
}

bool SDFlicketSession::send() {
    Program::current().mainQueue->assertCurrent();
    const auto self = shared_from_this();
    bool begun = false;
    for (const auto& each : std::vector(flicketClients_)) begun |= each->send();
    return begun;
}

void SDFlicketSession::stop() {
    serversObserver_.cancel();
    managementObserver_.cancel();
    removeClientAlerts(nullptr);
    flicketClients_.clear();
}

void SDFlicketSession::removeClientAlerts(const SDFlicketClient* responseClient) {
    for (const auto& other : flicketClients_)
        if (other.get() != responseClient) other->stop();
}

void SDFlicketSession::serversChanged() {
    const auto self = shared_from_this();
    const auto contact = contactIdentifierForNode(*person_.siblingNodes->front());
    if (!contact) return;
    for (const SFNodeRef& node : SDServerBrowser::sharedBrowser()->flicketNodesForDomain(std::string(kSFLocalDomain))) {
        if (contactIdentifierForNode(*node) != contact) continue;
        if (personIsMe(*node) && !SDStatusMonitor::sharedMonitor()->coalesceMe()) continue;
        for (const SFNodeRef& device : node->siblingNodes.value_or(SFNodeList())) {
            const bool isNew = std::ranges::count(flicketClients_, device->realName, &SDFlicketClient::personID) == 0;
            if (isNew && serversObserver_ && lastEvent_ == kSFOperationEventWaitForAnswer)
                addClientForNode(*device)->start();
        }
    }
}

void SDFlicketSession::flicketClient(SDFlicketClient* reporter, SFOperationEvent event, const Dictionary& results) {
    const auto self = shared_from_this();
    const bool othersGoOn = reporter && !std::ranges::all_of(flicketClients_, &SDFlicketClient::hasEnded);
    if (event == kSFOperationEventErrorOccurred && othersGoOn) return;
    if (othersGoOn && (event == kSFOperationEventCancelled || event == kSFOperationEventStarted))
        removeClientAlerts(reporter);
    progress_.follow(event, results);
    logSignposts(event, results);
    lastEvent_ = event;
    notifyDelegate(event, results);
}

void SDFlicketSession::startProgress() {
    progress_.publish("SDFlicketSession::startProgress", clientBundleID, properties_, person_.realName,
                      weakly(this, std::mem_fn(&SDFlicketSession::stop)));
}

void SDFlicketSession::handleConversionProgress(std::shared_ptr<Progress> conversion) {
    progress_.addConversion(std::move(conversion), [this] { flicketClient(nullptr, kSFOperationEventConverting, {}); });
}
