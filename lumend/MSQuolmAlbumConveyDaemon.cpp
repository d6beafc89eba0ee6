/*
 * Runs the shared-album engine inside lumend, between its clients, pushes, messages from other
 * people and the power budgets. start opens the doors, sets up pushes and goes on to finishStart,
 * at once or after a wait for a push token; finishStart adds the observers and starts the engine.
 * Announcements and fetched pages lead to albums being added, deleted or turned down, while focus
 * calls steer the budgets that nextDownload consults. Budgets, their cached parameters and the
 * foreground counts are kept by person ID. Foreground focus is also passed on to the photo
 * stream's engine.
 */
#include "lumend/MSQuolmAlbumConveyDaemon.h"

#include <set>

#include "lumend/MSMSGAServiceConnection.h"
#include "platform/contacts/ContactStore.h"
#include "platform/contacts/PhoneNumbers.h"
#include "platform/ether/TypedAddress.h"
#include "platform/glimvar/Names.h"
#include "platform/launch/NotifyName.h"

using namespace glimvar;

namespace {

// While the daemon stays busy the state is announced again at this interval: busy from 0 s to 7 s
// gives posts at 0, 3, 6 and 7 s, the last one from stabilizedDidIdle.
constexpr Duration busyPingInterval = 3s;
// 64 << 10 is 65536 bytes; data of exactly that size still passes, and one byte more is refused.
constexpr std::size_t albumDataSizeMax = 64 << 10;  // it names an album and its author
constexpr const char* budgetParametersKey = "MSQuolmAlbumConveyDaemon.powerBudgetParams";

void postStabilizedState() { NotifyName(kMSGAStabilizedIdleStateDidChangeNotification).post(); }

// The size is checked before the archive is opened, so oversized data is not parsed. TRY hands a
// decoding error straight to the caller, and an archive that holds something else becomes
// badMessage.
Result<MSGAAlbum> announcedAlbumIn(const Dictionary& message) {
    const Bytes data = message.get("albumData", Bytes());
    if (data.size() > albumDataSizeMax) return posixError(posix::fileTooLarge);
    const Value root = TRY(unarchivedValue(data, {MSGAAlbum::className}));
    if (const auto album = unarchive<MSGAAlbum>(root)) return *album;
    return posixError(posix::badMessage, "the archive holds no album");
}

// Typed numbers and addresses are converted with the active country code, so that they can be
// compared with an album's author. If the contacts cannot be read, the set is empty.
std::set<std::string> blockedAddresses() {
    // These keys and the three fields read in the loop below have to stay in step.
    constexpr ContactKey addressKeys[] = {ContactKey::phoneNumbers, ContactKey::emailAddresses,
                                          ContactKey::instantMessageAddresses};
    const std::string country = activeCountryCode();
    std::set<std::string> addresses;
    for (const Contact& contact : ContactStore().blockedContacts(addressKeys).valueOr({}))
        for (const auto* typed : {&contact.phoneNumbers, &contact.emailAddresses, &contact.instantMessageAddresses})
            for (const std::string& each : *typed) addresses.insert(ether::addressFromTyped(each, country));
    return addresses;
}

}  // namespace

MSQuolmAlbumConveyDaemon::MSQuolmAlbumConveyDaemon(MSQuolmGlimvarDaemon& theDaemon)
    : MSAlbumConveyDaemon(static_cast<MSEngineHost&>(*this)),
      Adapter(*this, "MSQuolmAlbumConveyDaemon", "com.velmar.glimvar.lumend.sharing", albumsPushTopic),
      theDaemon(theDaemon),
      workQueue(Program::current().makeQueue("MSMSGAServiceConnection work queue")),
      busyPingTimer_(queue_, [this] { busyPingTimerDidExpire(); }) {
    // Paired with removeDelegate in the destructor. The registration does not wait for start.
    messaging_.addDelegate(*this, queue_);
    lumendLog.info("Registered QDN service for %@", signedInPersonID());
}

// Busy is retained here and released in finishStart, so each way out of this method has to reach
// finishStart once: no push connection, a token already there, or the end of the wait.
void MSQuolmAlbumConveyDaemon::start(Task started) {
    retainBusy();
    lumendLog.info("Group Albums daemon starting.");
    doors_.open({kMSGANoWakeServiceName, kMSGAServiceName},
                [this](const std::shared_ptr<kondu::Connection>& connection) {
                    // A false return turns the client away before a service object is made for it.
                    if (!shouldReceiveNewConnection(connection->peer())) return false;
                    didReceiveNewConnection(*connection);
                    return true;
                });

    PXSConnection* connection = pushes_.updatePushNotificationTopics();
    if (!connection) {
        lumendLog.info("Group album not enabled, not listening to any push notifications.");
        return finishStart(started);
    }
    lumendLog.info(pushes_.isProduction(*connection) ? "%{public}@: Listening to prod push notifications."
                                                     : "%{public}@: Listening to dev push notifications.",
                   *this);
    pushes_.listenOn(*connection, *this);
    if (pushToken_->value) {
        lumendLog.info("%{public}@: Retrieved push tokens. %{public}@", *this, pushes_.nameOf(*connection));
        return finishStart(started);
    }
    lumendLog.notice("%{public}@: Push tokens not available. %@. Waiting...", *this, pushes_.nameOf(*connection));
    // This wait runs its full length even if a token comes earlier, unlike the photo stream's
    // timer. The task copies started, because this call has returned by then.
    queue_->after(pushTokenTimeMax, lifetime_.guard([this, started] {
        lumendLog.error("%{public}@: Could not retrieve push token even after waiting for it.", *this);
        finishStart(started);
    }));
}

// Observers are in place before the engine starts, and started runs last. A budget that opens for
// transfers and a change of authentication share one retry, as either can let waiting work go on.
void MSQuolmAlbumConveyDaemon::finishStart(const Task& started) {
    const auto retry = [this](const Notification&) { retryOutstandingActivities(); };
    observeConfiguration(kMSGAServerSideConfigDidChangeNotification, kMSGAServerSideConfigPersonIDKey,
                         [this](Text personID) { readPowerBudgetParametersForPersonID(personID); });
    observe(kMSBatteryPowerMonitorExternalPowerSourceChangedNotification,
            [this](const Notification&) { followExternalPower(); });
    observe(kMSPowerBudgetDidBeginAllowingFileTransferNotification, retry);
    observe(kMSPowerBudgetDidEndAllowingFileTransferNotification, [this](const Notification& from) {
        stopAssetDownloadsForPersonID(from.userInfo.get(kMSGAPersonIDKey, ""));
    });
    observe(kMSAuthenticationManagerDidReceiveAuthenticationChangeNotification, retry);
    releaseBusy();
    MSEngine::start();
    started();
}

// Sources of new work go first (timer, observers, doors, pushes), then the engine stops, and the
// budgets are shut down and dropped after that, so that none vanishes under a running engine.
void MSQuolmAlbumConveyDaemon::shutDownCompletionBlock(Task completion) {
    queue_->async(lifetime_.guard([this, completion = std::move(completion)] {
        lumendLog.info("%{public}@: Group Albums daemon shutting down.", *this);
        busyPingTimer_.cancel();
        observations_.clear();
        closeDoors();
        pushes_.close();
        stop();
        for (auto& [personID, budget] : personIDToPowerBudgetMap_) budget.shutDown();
        personIDToPowerBudgetMap_.clear();
        lumendLog.notice("%@: Group Albums daemon has shut down.", *this);
        // Queued rather than called, so that completion runs in a turn of its own, after this
        // block has returned.
        if (completion) queue_->async(completion);
    }));
}

bool MSQuolmAlbumConveyDaemon::shouldReceiveNewConnection(const kondu::Peer& peer) const {
    // A missing entitlement gives a null pointer and is refused, as is one that is false.
    if (const bool* entitled = peer.entitlements.find<bool>(accessEntitlement); entitled && *entitled) return true;
    lumendLog.error("%{public}@: Rejecting incoming connection from pid %d lacking of the correct entitlement.", *this,
                    peer.process);
    return false;
}

void MSQuolmAlbumConveyDaemon::didReceiveNewConnection(kondu::Connection& connection) {
    const auto served = std::make_shared<MSMSGAServiceConnection>(*this, connection.peer().process);
    lumendLog.info("%{public}@ Client connected: %{public}@", *this, served->client);
    // The closures own served, so it lives as long as the connection keeps them. It refers to this
    // engine, hence the guard on message; invalidated reads only served's own strings and needs
    // none.
    connection.message =
        lifetime_.guard([served](kondu::Message request) { served->dispatchAlbumSharingRequest(std::move(request)); });
    connection.invalidated = [served] {
        lumendLog.info("%{public}@: Client disconnected: %{public}@", served, served->client);
    };
}

void MSQuolmAlbumConveyDaemon::incomingMessage(QDNService& service, const Account&, const Dictionary& message,
                                               Text fromID, const QDNMessageContext&) {
    lumendLog.info("%{public}@: Received incoming message %@ for service %{public}@ account %@ from %@", *this, message,
                   service.topic, signedInPersonID(), fromID);
    // The message and the sender are copied into the task, since the caller's objects may be gone
    // when it runs.
    queue_->async(lifetime_.guard([this, message, fromID] { takeAnnouncement(message, fromID); }));
}

void MSQuolmAlbumConveyDaemon::takeAnnouncement(const Dictionary& message, Text fromID) {
    const Result<MSGAAlbum> album = announcedAlbumIn(message);
    if (!album) return lumendLog.error("Unable to decode album information in incoming message: %@", album.error());
    // A message without a type counts as "new". Only "delete" is held to the deletion rule; any
    // other type must pass the rule for new albums, so a "rename" that passes is logged as unknown
    // and changes nothing.
    const Value type = message.contains("type") ? message.at("type") : Value("new");
    if (!(type == Value("delete") ? mayAnnounceAsDeleted(*album, fromID) : mayAnnounceAsNew(*album, fromID)))
        return lumendLog.info("An announcement is dropped: it is not from the owner of such an album");
    if (type == Value("new")) {
        lumendLog.info("Adding new pending album: %@", album->GUID);
        addPendingAlbum(*album);
    } else if (type == Value("delete")) {
        lumendLog.info("Removing album: %@", album->GUID);
        deleteAlbumWithGUID(album->GUID);
    } else {
        lumendLog.info("Unknown operation %{public}@ for %@", type, album->GUID);
    }
}

// Turns down pending invitations whose author is in the blocked set. Albums in any other state
// stay, even if their author is blocked.
void MSQuolmAlbumConveyDaemon::didReceiveChanges(Text personID, const ether::albums::Answer& page) {
    std::optional<std::set<std::string>> blocked;  // read once, and only for an invitation
    for (const Item& album : page.objects) {
        if (album.relationshipState != Item::Relationship::pending) continue;
        if (!blocked) blocked = blockedAddresses();
        if (blocked->contains(album.author)) leaveOrReject(album.GUID, personID);
    }
}

void MSQuolmAlbumConveyDaemon::didUnidle() {
    Adapter::didUnidle();
    if (delegate) delegate->MSAlbumConveyDaemonDidUnidle(*this);
}

void MSQuolmAlbumConveyDaemon::didIdle() {
    Adapter::didIdle();
    if (delegate) delegate->MSAlbumConveyDaemonDidIdle(*this);
}

void MSQuolmAlbumConveyDaemon::stabilizedDidUnidle() {
    lumendLog.debug("%{public}@: Daemon in unidled state. Sending notification.", *this);
    // A timer already running is left alone, so a repeated call posts at once without putting off
    // the next ping.
    if (!busyPingTimer_.armed()) busyPingTimer_.arm(busyPingInterval);
    postStabilizedState();
}

void MSQuolmAlbumConveyDaemon::busyPingTimerDidExpire() {
    lumendLog.debug("%{public}@: Daemon busy ping timer expired. Sending notification.", *this);
    // Arming again from its own expiry is what makes the timer repeat until it is cancelled.
    busyPingTimer_.arm(busyPingInterval);
    postStabilizedState();
}

void MSQuolmAlbumConveyDaemon::stabilizedDidIdle() {
    lumendLog.debug("%{public}@: Daemon stabilized in idle state. Sending notification.", *this);
    busyPingTimer_.cancel();
    postStabilizedState();
}

void MSQuolmAlbumConveyDaemon::logPush(const PXSIncomingMessage& message) const {
    lumendLog.notice("Received new push notification topic: %@ userInfo: %@", message.topic, message.userInfo);
}

// The bare name carries no person. The NotificationCenter post names one, under the key that
// finishStart's observer reads, and so makes this engine reread that person's budget parameters.
void MSQuolmAlbumConveyDaemon::sendServerSideConfigurationDidChangeNotificationForPersonID(Text personID) {
    NotifyName(kMSGAServerSideConfigDidChangeNotification).post();
    NotificationCenter::current()->post(kMSGAServerSideConfigDidChangeNotification, this,
                                        {{kMSGAServerSideConfigPersonIDKey, personID}});
}

// Only the first holder acts. With two connections the count goes 0, 1, 2 and the second begin
// returns early; on the way back 2 to 1 returns too, and 1 to 0 ends the focus. Each begin needs
// one matching end.
void MSQuolmAlbumConveyDaemon::didBeginForegroundFocusForPersonID(Text personID) {
    if (foregroundHolders_[personID]++ > 0) return;
    // The budget hears of the focus before the retry, so that retried work meets a budget that
    // knows the person is in front.
    tellBudget(personID, &Budget::didBeginForegroundFocus);
    retryOutstandingActivities();
    theDaemon.didBeginForegroundFocusForPersonID(personID);
    theDaemon.retryOutstandingActivities();
}

void MSQuolmAlbumConveyDaemon::didEndForegroundFocusForPersonID(Text personID) {
    if (--foregroundHolders_[personID] > 0) return;
    foregroundHolders_.erase(personID);
    tellBudget(personID, &Budget::didEndForegroundFocus);
    theDaemon.didEndForegroundFocusForPersonID(personID);
}

// Does nothing for a person without a budget. The GUID kept here is what nextDownload hands to the
// model.
void MSQuolmAlbumConveyDaemon::setFocusAlbumGUID(Text GUID, Text personID) {
    if (Budget* budget = powerBudgetForPersonID(personID)) budget->focusAlbumGUID = GUID;
}

void MSQuolmAlbumConveyDaemon::setFocusAssetCollectionGUID(Text GUID, Text personID) {
    if (Budget* budget = powerBudgetForPersonID(personID)) budget->focusAssetCollectionGUID = GUID;
}

std::optional<Download> MSQuolmAlbumConveyDaemon::nextDownload(const Model& model) const {
    // The map is searched directly, since powerBudgetForPersonID may create a budget and this
    // method is const.
    const auto budget = personIDToPowerBudgetMap_.find(model.personID);
    if (budget == personIDToPowerBudgetMap_.end()) return model.nextDownload();
    return model.nextDownload(budget->second.focusAlbumGUID, budget->second.focusAssetCollectionGUID);
}

void MSQuolmAlbumConveyDaemon::forgetEverything(const std::optional<std::string>& personID) {
    const Subscription busy = holdBusy();
    personID ? forgetEverythingAboutPersonID(*personID) : MSAlbumConveyDaemon::forgetEverything();
    authentication_->rearmAuthenticationAlert();
    pushes_.updatePushNotificationTopics();
}

// The cached parameters go with the budget, so a later budget for the same person reads them from
// the model again.
void MSQuolmAlbumConveyDaemon::didDestroyStateMachineForPersonID(Text personID) {
    lumendLog.info("%{public}@: Destroying power budget object for person ID %@", *this, personID);
    personIDToPowerBudgetMap_.erase(personID);
    powerBudgetPersistedParameters_.erase(personID);
}

// An existing budget is returned even if the person has since been disabled; a new one is made
// only for an enabled person. Callers have to expect null.
MSPowerBudget* MSQuolmAlbumConveyDaemon::powerBudgetForPersonID(Text personID) {
    if (personIDToPowerBudgetMap_.contains(personID) || isEnabled(personID)) return &findOrCreateBudget(personID);
    if (!personID.empty())
        lumendLog.error("%{public}@: Shared Pictide is disabled for person ID %@. Not creating power budget.", *this,
                        personID);
    return nullptr;
}

// A missing configuration or key gives 0.0 here, where the photo stream's engine falls back on a
// table.
double MSQuolmAlbumConveyDaemon::timeLimit(Text personID, const char* key) const {
    return serverSideConfigurationForPersonID(personID).value_or(Dictionary()).get(key, 0.0);
}

std::optional<Dictionary> MSQuolmAlbumConveyDaemon::MSPowerBudgetDidRequestPersistedValues(const Budget& budget) {
    // A reference into the map, so what the model yields is kept for the next request. If it
    // yields no dictionary, the entry stays empty and the model is asked again.
    std::optional<Dictionary>& cached = powerBudgetPersistedParameters_[budget.personID];
    if (!cached) cached = modelForPersonID(budget.personID).setting(budgetParametersKey).to<Dictionary>();
    return cached;
}

void MSQuolmAlbumConveyDaemon::didRequestStorageOfPersistedValues(const Budget& budget,
                                                                  std::optional<Dictionary> values) {
    // The person ID is copied because the budget may be gone when the task runs. std::exchange
    // caches the new values and yields the old ones; if both are equal, the model is not written.
    queue_->async(lifetime_.guard([this, personID = budget.personID, values = std::move(values)] {
        if (std::exchange(powerBudgetPersistedParameters_[personID], values) == values) return;
        if (const Error error =
                modelForPersonID(personID).setSetting(budgetParametersKey, values ? Value(*values) : Value()).error())
            lumendLog.error("The power budget cannot be stored: %{public}@", error);
    }));
}
