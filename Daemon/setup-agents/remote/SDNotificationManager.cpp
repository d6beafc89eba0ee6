#include "Daemon/setup-agents/remote/SDNotificationManager.h"

#include "platform/log/Log.h"
#include "platform/plinthos/HomeProcess.h"
#include "platform/queues/Program.h"
#include "platform/settings/Defaults.h"
#include "platform/values/Text.h"
#include "vuvidir/Errors.h"
#include "vuvidir/Localized.h"

namespace {

constexpr Log notificationLog{"SDNotificationManager"};
constexpr int promptAlertType = 23;
constexpr std::int64_t statusNoSystemPayload = -6733;

}  // namespace

std::shared_ptr<SDNotificationManager> SDNotificationManager::sharedManager() {
    return Program::current().shared<SDNotificationManager>();
}

SDNotificationManager::SDNotificationManager()
    : queue_(Program::current().makeQueue("com.velmar.sharing.NotificationManager")) {}

void SDNotificationManager::activate() {
    onQueue([](SDNotificationManager& self) {
        if (!std::exchange(self.activated_, true) && plinthos::isRunning()) self.center().removeAllNotifications();
    });
}

void SDNotificationManager::tvKeyboardPostIfNeeded(const SFDevice& device) {
    notificationLog.info("KBPost %@", device.identifier);
    if (device.deviceActionType == SFDeviceActionRemoteAutoFill)
        post(Kind::keyboard, device, "REMOTE_BULLETIN_MESSAGE_AUTOFILL", "REMOTE_BULLETIN_SUBTITLE_AUTOFILL");
    else
        post(Kind::keyboard, device, "REMOTE_BULLETIN_MESSAGE", "REMOTE_BULLETIN_SUBTITLE");
}

void SDNotificationManager::tvAutoFillPostIfNeeded(const SFDevice& device) {
    notificationLog.info("AFPost %@", device.identifier);
    post(Kind::autoFill, device, "PROX_AUTOFILL_MESSAGE", "PROX_AUTOFILL_SUBTITLE");
}

void SDNotificationManager::post(Kind kind, const SFDevice& device, std::string_view bodyKey,
                                 std::string_view subtitleKey) {
    const Uuid& identifier = device.identifier;
    NotificationContent content{
        .title = withoutControlCharacters(device.name),  // of two boxes the user must know which one asks
        .subtitle = SFLocalizedStringForKey(subtitleKey),
        .body = SFLocalizedStringForKey(bodyKey),
        .categoryIdentifier = "kinvaleRemoteCategory",
        .userInfo = {{"deviceIdentifier", identifier.text()},
                     {"sessionID", queue_->program.device.random.uuid().text()}},
        .suppressesDefaultAction = true,
        .soundAlertType = promptAlertType};
    if (kind == Kind::autoFill) content.userInfo["af"] = true;

    std::unique_lock lock(mutex_);
    const bool isDuplicate = prompts_.contains(identifier) && prompts_.at(identifier).kind == kind;
    prompts_.insert_or_assign(identifier, Prompt{kind, content});
    lock.unlock();
    if (isDuplicate)
        notificationLog.info(kind == Kind::keyboard ? "Duplicate needsKeyboard request" : "Duplicate autofill request");
    onQueue([request = NotificationRequest{identifier.text(), content}](SDNotificationManager& self) {
        self.add(request);
    });
}

void SDNotificationManager::add(const NotificationRequest& request) {
    if (!std::exchange(triggeredDevices_, true)) {
        if (const Error error = Defaults(sharingPreferencesDomain).set("riClientTriggered", true).error())
            notificationLog.error("### Could not store riClientTriggered: %@", error);
        NotifyName("com.velmar.KinvaleKeyBoard.enabled").post();
        center().requestAuthorization(
            [](bool granted) { notificationLog.debug("Authorization granted: %d", granted); });
    }
    center().addNotificationRequest(request, [this, request](const Error& error) {
        if (!error) return notificationLog.info("Added request: %@", request.identifier);
        notificationLog.error("### Error adding request %@: %@", request.identifier, error);
        forget(request);
    });
}

void SDNotificationManager::tvKeyboardUpdate(const SFDevice& device, const SFRemoteTextSessionInfo& info) {
    if (!update(device.identifier, info, "legacy"))
        notificationLog.error("### KBUpdate: request %@ not found", device.identifier);
}

void SDNotificationManager::tvKeyboardUpdate(const SFDevice& device, const Dictionary& rtiData) {
    const auto payload = SFRTIDataPayloadForData(rtiData);
    const auto info = payload ? SFRemoteTextSessionInfo::withRTIPayload(*payload) : std::nullopt;
    if (info && update(device.identifier, *info, "RTI")) return;
    const std::int64_t status = !payload ? kSFStatusMalformed : !info ? statusNoSystemPayload : kSFStatusNotFound;
    notificationLog.error("### Error handling RTI data: %@", SFStatusError(status));
}

// Every letter brings a state, and hardly one brings other labels.
bool SDNotificationManager::update(const Uuid& device, const TextFieldTraits& traits, std::string_view source) {
    const std::string body = traits.prompt.value_or(SFLocalizedStringForKey("REMOTE_BULLETIN_MESSAGE_OPEN"));
    const std::string subtitle = traits.title.value_or(SFLocalizedStringForKey("REMOTE_BULLETIN_SUBTITLE"));

    std::unique_lock lock(mutex_);
    const auto prompt = prompts_.find(device);
    if (prompt == prompts_.end() || prompt->second.kind != Kind::keyboard) return false;
    NotificationContent& shown = prompt->second.content;
    if (shown.body == body && shown.subtitle == subtitle) return true;
    shown.body = body;
    shown.subtitle = subtitle;
    const NotificationContent content = shown;
    lock.unlock();

    notificationLog.info("KBUpdate (%{public}@) %@, Prompt: '%@', Title: '%@'", source, device, body, subtitle);
    onQueue([=](SDNotificationManager& self) {
        self.center().replaceContentForRequestWithIdentifier(device.text(), content);
    });
    return true;
}

void SDNotificationManager::remove(Kind kind, const Uuid& device) {
    std::unique_lock lock(mutex_);
    if (!prompts_.contains(device) || prompts_.at(device).kind != kind) return;
    prompts_.erase(device);
    lock.unlock();
    notificationLog.info(kind == Kind::keyboard ? "KBRemove %@" : "AFRemove %@", device);
    onQueue([=](SDNotificationManager& self) { self.center().removeNotificationsWithIdentifiers({device.text()}); });
}

void SDNotificationManager::tvAutoFillRemoveAll() {
    notificationLog.info("AFRemoveAll");
    for (const Uuid& device : activeTVAutoFillPrompts()) remove(Kind::autoFill, device);
}

std::set<Uuid> SDNotificationManager::activeTVAutoFillPrompts() const {
    const std::lock_guard lock(mutex_);
    std::set<Uuid> devices;
    for (const auto& [device, prompt] : prompts_)
        if (prompt.kind == Kind::autoFill) devices.insert(device);
    return devices;
}

// The end of one post may come when the device has a newer one, which stays.
std::optional<SDNotificationManager::Kind> SDNotificationManager::forget(const NotificationRequest& request) {
    const std::lock_guard lock(mutex_);
    const auto prompt = prompts_.find(Uuid::parse(request.identifier).value_or(Uuid()));
    if (prompt == prompts_.end() ||
        prompt->second.content.userInfo.at("sessionID") != request.content.userInfo.at("sessionID"))
        return {};
    return prompts_.extract(prompt).mapped().kind;
}

void SDNotificationManager::didReceiveResponse(const NotificationResponse& response) {
    if (response.actionIdentifier != kNotificationDismissAction) return;
    const auto kind = forget(response.request);
    if (!kind) return notificationLog.error("### Remove of unrecognized notification?");
    notificationLog.info(kind == Kind::keyboard ? "KBRemove %@" : "AFRemove %@", response.request.identifier);
}

UserNotificationCenter& SDNotificationManager::center() {
    if (!center_) center_.emplace("com.velmar.Vuvidir.Remote", queue_).delegate = this;
    return *center_;
}

void SDNotificationManager::onQueue(std::function<void(SDNotificationManager&)> task) {
    queue_->async(weakly(this, std::move(task)));
}

std::string SDNotificationManager::description() const {
    const std::lock_guard lock(mutex_);
    return formatText("%d posted", prompts_.size());
}
