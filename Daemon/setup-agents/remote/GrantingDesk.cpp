#include "Daemon/setup-agents/remote/GrantingDesk.h"

#include "Daemon/setup-agents/remote/AutoFillLog.h"
#include "platform/queues/Device.h"
#include "platform/values/RecordFields.h"
#include "vuvidir/Errors.h"

namespace {
constexpr Duration reopeningPause = 1s;
}  // namespace

GrantingDesk::GrantingDesk(std::shared_ptr<Queue> queue)
    : queue_(std::move(queue)), card_(queue_, autoFillLog, {"Alert handle", "alert"}) {
    card_.ended = [this](const Error&) { cancelIfAbandoned(); };
}

GrantingDesk::Helper GrantingDesk::helperStart(std::shared_ptr<SFKonduInterface> client) {
    autoFillLog.info("Helper start");
    helpers_[++lastHelper_] = std::move(client);
    return lastHelper_;
}

// After the PIN the notification closes, before the picker card has its helper.
void GrantingDesk::helperStop(Helper helper) {
    autoFillLog.info("Helper stop");
    helpers_.erase(helper);
    if (grantingSession_ && grantingSession_->opener == helper && !grantingSession_->pairingFinished) sessionStop();
    cancelIfAbandoned();
}

bool GrantingDesk::recognizes(Helper helper, std::string_view message) const {
    autoFillLog.info("Helper: %{public}s", message);
    if (!helpers_.contains(helper)) autoFillLog.error("### Message from unrecognized helper");
    return helpers_.contains(helper);
}

void GrantingDesk::userNotificationDidActivate(Helper helper, const std::optional<Uuid>& device) {
    if (!recognizes(helper, "NotificationDidActivate")) return;
    if (!device) return autoFillLog.error("### Granting session start: %@", SFStatusError(kSFStatusParameter));
    sessionStart(*device, helper);
}

void GrantingDesk::userNotificationDidDismiss(Helper helper, const Uuid& device) {
    if (!recognizes(helper, "NotificationDidDismiss")) return;
    reopening_.reset();
    if (peer() == device) sessionStop();
}

void GrantingDesk::tryPIN(Helper helper, std::string pin) {
    if (recognizes(helper, "TryPIN") && grantingSession_) grantingSession_->exchange.tryPIN(std::move(pin));
}

void GrantingDesk::didPickUsername(Helper helper, std::string username, std::string password, Error error) {
    if (!recognizes(helper, "DidPickUsernamePassword")) return;
    if (!request_) return autoFillLog.error("### Helper passing credential, but no handler?");
    if (helper <= request_->lastHelperBefore) return autoFillLog.error("### Ignoring the pick of an earlier helper");
    const bool isFirst = !std::exchange(request_->answered, true);
    if (isFirst && !error && request_->isOfSession) {
        autoFillLog.info("Adding %@ to granted devices", *peer());
        granted(*peer());
    }
    request_->credentialsHandler(std::move(username), std::move(password), std::move(error));
}

std::optional<Uuid> GrantingDesk::peer() const {
    return grantingSession_ ? std::optional(grantingSession_->exchange.peerDevice.identifier) : std::nullopt;
}

void GrantingDesk::sessionStart(Uuid device, Helper opener) {
    if (grantingSession_) sessionStop();
    reopening_.reset();
    autoFillLog.info("Granting session start");
    grantingSession_ = std::make_unique<Granting>();
    grantingSession_->opener = opener;
    SFRemoteAutoFillSession& session = grantingSession_->exchange;
    session.dispatchQueue = queue_;
    session.peerDevice.identifier = device;
    session.completedHandler = [this](const Error& error) { sessionStop(error); };
    session.pairingFinishedHandler = [this] { pairingFinished(); };
    session.promptForPINHandler = [this](std::uint32_t flags, std::int32_t throttleSeconds) {
        for (const auto& [helper, client] : helpers_) client->autoFillPromptForPIN(flags, throttleSeconds);
    };
    session.promptForPickerHandler = [this](const SFAutoFillContext& context, SFCredentialsHandler answer) {
        autoFillLog.info("Granting session: PromptForPasswordPicker");
        passwordPickerStart(context, std::move(answer));
        request_->isOfSession = true;
    };
    session.activate();
}

void GrantingDesk::pairingFinished() {
    grantingSession_->pairingFinished = true;
    for (const auto& [helper, client] : helpers_)
        client->autoFillPairingSucceeded(true, [device = *peer()](const Error& error) {
            error ? autoFillLog.error("### Client error handling pairing succeeded: %@", error)
                  : autoFillLog.info("Client handled pairing succeeded response: %@", device);
        });
}

void GrantingDesk::sessionStop(const Error& error) {
    if (error.code == kSFStatusCancelled || error.code == kSFStatusPeerCancelled)
        for (const auto& [helper, client] : helpers_) client->autoFillDismissUserNotification();
    if (error) autoFillLog.error("### Session completed with error: %@", error);
    autoFillLog.info("Granting session stop");
    reopenIfLost(error);
    grantingSession_.reset();
    const bool isOfSession = request_ && std::exchange(request_->isOfSession, false);
    if (isOfSession && !request_->answered) takePickerDown();  // a pick would reach nobody
    sessionStopped();
}

// The opened notification still asks for the PIN, and a new session has the peer show one.
void GrantingDesk::reopenIfLost(const Error& error) {
    const bool isLoss = error.code == kSFStatusUnreachable || error.code == kSFStatusNoConnection;
    if (!isLoss || grantingSession_->pairingFinished) return;
    reopening_.emplace(queue_, [this, device = *peer(), opener = grantingSession_->opener] {
        if (helpers_.contains(opener)) sessionStart(device, opener);
    });
    reopening_->arm(reopeningPause);
}

void GrantingDesk::passwordPickerStart(const SFAutoFillContext& context, SFCredentialsHandler completion) {
    // A session whose request is pushed aside would wait for ever.
    if (request_ && !request_->answered) request_->credentialsHandler("", "", SFStatusError(kSFStatusCancelled));
    request_ = PickerRequest{std::move(completion), lastHelper_};

    const std::string sessionUUID = Device::current().random.uuid().text();
    Dictionary userInfo = recordFields::encode(context);
    userInfo["sessionUUID"] = sessionUUID;
    const Error error = card_.start("PasswordPickerMainController", {std::move(userInfo)}).error();
    if (!error) return autoFillLog.info("Starting AutoFill UI with sessionID %{public}@", sessionUUID);
    autoFillLog.error("### Create remote alert handle failed");
    autoFillLog.error("### Start UI failed: %d", error.code);
    request_->answered = true;
    request_->credentialsHandler("", "", error);
}

void GrantingDesk::takePickerDown() {
    card_.invalidate();
    cancelIfAbandoned();
}

// The end of a card may overtake the pick of its helper, which comes over another connection.
void GrantingDesk::cancelIfAbandoned() {
    if (!request_ || request_->answered || card_.showing()) return;
    if (helpers_.upper_bound(request_->lastHelperBefore) != helpers_.end()) return;
    request_->answered = true;
    request_->credentialsHandler("", "", SFStatusError(kSFStatusCancelled));
}
