#include "plinthos/Notifications.h"

#include <algorithm>

#include "platform/plinthos/HomeFacts.h"
#include "platform/plinthos/HomeLog.h"
#include "platform/values/RecordFields.h"
#include "plinthos/DataSize.h"
#include "plinthos/OwnPages.h"

namespace {

constexpr std::size_t notificationsMax = 256, notificationSizeMax = 512 << 10, allNotificationsSizeMax = 8 << 20;
constexpr std::size_t notificationNameSizeMax = 256;
constexpr int bannersMax = 3;

Error noSuchNotification() { return makeError(plinthos::Failure::notFound, "there is no such notification"); }

Result<std::size_t> sizeOfNotification(const std::string& bundle, const NotificationRequest& request) {
    for (const std::string* name : {&bundle, &request.identifier, &request.content.categoryIdentifier})
        if (name->size() > notificationNameSizeMax) return tooMuch("a name is too long");
    if (request.content.actions.size() > notificationActionsMax) return tooMuch("there are too many actions");
    const std::size_t size = TRY(sizeOfUserInfo(recordFields::encode(request)));
    if (size > notificationSizeMax) return tooMuch("the notification is too large");
    return size;
}

}  // namespace

Notifications::Notifications(Compositor& compositor, const ScreenState& screen, PasscodePrompt& passcode, Apps& apps)
    : compositor_(compositor), screen_(screen), passcode_(passcode), apps_(apps) {}

Result<void> Notifications::add(const std::string& bundle, NotificationRequest request) {
    const std::size_t size = TRY(sizeOfNotification(bundle, request));
    std::uint64_t number = numberOf(bundle, request.identifier);
    home_log.info("Notification %d of %{public}s is %{public}s", number ? number : lastNumber_ + 1, bundle,
                  number ? "replaced" : "added");
    if (request.content.soundAlertType) home_log.info("Sound: alert type %d", *request.content.soundAlertType);
    if (number == 0) {
        number = ++lastNumber_;
        posted_[number].banner =
            std::make_unique<Layer>(compositor_, screen::LayerKind::notification, request.identifier, bundle,
                                    std::bind_front(&Notifications::handleBanner, this, number));
    }

    Posted& posted = posted_.at(number);
    const bool sameCategory = posted.request.content.categoryIdentifier == request.content.categoryIdentifier;
    posted = {bundle, std::move(request), size, std::move(posted.banner)};
    posted.banner->showPage(ownPages::banner(bundle, posted.request.content));
    if (opened_ && opened_->number == number) sameCategory ? opened_->replace(posted.request) : void(closeOpened());
    if (opened_ && opened_->number != number && posted.continues(posted_.at(opened_->number)))
        opened_->handOn(posted.request);
    makeRoom(number);
    showBanners();
    return {};
}

bool Notifications::Posted::continues(const Posted& earlier) const {
    const NotificationContent &mine = request.content, &theirs = earlier.request.content;
    return !mine.threadIdentifier.empty() && mine.threadIdentifier == theirs.threadIdentifier &&
           mine.categoryIdentifier == theirs.categoryIdentifier && bundle == earlier.bundle;
}

Result<void> Notifications::replace(const std::string& bundle, NotificationRequest request) {
    if (numberOf(bundle, request.identifier) == 0) return noSuchNotification();
    request.content.soundAlertType.reset();
    return add(bundle, std::move(request));
}

// The oldest go, as if the user had cleared them: first those of the bundle that wants the room.
void Notifications::makeRoom(std::uint64_t newest) {
    const auto isFull = [this] {
        std::size_t total = 0;
        for (const auto& [number, posted] : posted_) total += posted.size;
        return posted_.size() > notificationsMax || total > allNotificationsSizeMax;
    };
    while (isFull()) {
        const auto rank = [&](const auto& entry) {
            return std::tuple(entry.first == newest, entry.second.bundle != posted_.at(newest).bundle, entry.first);
        };
        respond(std::ranges::min_element(posted_, {}, rank)->first, kNotificationDismissAction);
    }
}

void Notifications::remove(const std::string& bundle, const std::optional<std::vector<std::string>>& identifiers) {
    for (const NotificationRequest& request : delivered(bundle)) {
        if (identifiers && !std::ranges::count(*identifiers, request.identifier)) continue;
        take(numberOf(bundle, request.identifier));
        posters.tellRemoved(bundle, request.identifier);
    }
}

std::vector<NotificationRequest> Notifications::delivered(const std::string& bundle) const {
    std::vector<NotificationRequest> requests;
    for (const auto& [number, posted] : posted_)
        if (posted.bundle == bundle) requests.push_back(posted.request);
    return requests;
}

std::uint64_t Notifications::numberOf(const std::string& bundle, const std::string& identifier) const {
    for (const auto& [number, posted] : posted_)
        if (posted.bundle == bundle && posted.request.identifier == identifier) return number;
    return 0;
}

std::vector<Dictionary> Notifications::descriptions() const {
    std::vector<Dictionary> all;
    for (const auto& [number, posted] : posted_) {
        const NotificationContent& content = posted.request.content;
        all.push_back({{"number", number},
                       {"bundle", posted.bundle},
                       {"identifier", posted.request.identifier},
                       {"category", content.categoryIdentifier},
                       {"title", content.title},
                       {"subtitle", content.subtitle},
                       {"body", content.body},
                       {"userInfo", content.userInfo},
                       {"open", opened_ && opened_->number == number}});
    }
    return all;
}

void Notifications::open(std::uint64_t number, Done done) {
    if (!posted_.contains(number)) return done(noSuchNotification());
    if (!screen_.on()) return done(makeError(plinthos::Failure::outOfReach, "the screen is off"));
    if (opened_ && opened_->number == number) return done({});
    closeOpened();

    const Posted& posted = posted_.at(number);
    if (posted.request.content.categoryIdentifier.empty() || Facts().get(facts::holdCards))
        return takeDefaultAction(number, std::move(done));
    OpenedNotification::Events events{.noExtension =
                                          [this, number](Done opener) {
                                              closeOpened();
                                              takeDefaultAction(number, std::move(opener));
                                          },
                                      .closed = [this] { closeOpened(); },
                                      .dismissed = [this, number] { respond(number, kNotificationDismissAction); },
                                      .actionChosen = std::bind_front(&Notifications::choose, this, number)};
    opened_ = std::make_unique<OpenedNotification>(compositor_, number, posted.bundle, posted.request,
                                                   std::move(events), std::move(done));
    showBanners();
}

void Notifications::openSettings(const std::string& bundle, Done done) {
    const std::vector<NotificationRequest> requests = delivered(bundle);
    if (requests.empty()) return done(noSuchNotification());
    const NotificationResponse response{requests.back(), kNotificationSettingsAction};
    const AppRef app = AppRegistry::current()->bundleRecord(bundle);
    if (app && !app->service.empty() && !posters.tell(bundle, response)) posters.keepForNextCenter(bundle, response);
    apps_.launch(bundle, LaunchInto::foreground, std::move(done));
}

Result<void> Notifications::dismiss(std::uint64_t number) {
    if (!posted_.contains(number)) return noSuchNotification();
    respond(number, kNotificationDismissAction);
    return {};
}

// Whoever chose it need not be the one who has unlocked the device.
void Notifications::forgetChoice() { authentication_.cancel(); }

bool Notifications::closeOpened() {
    if (!opened_) return false;
    authentication_.cancel();
    opened_.reset();
    showBanners();
    return true;
}

void Notifications::putBannersAway() {
    for (auto& [number, posted] : posted_) posted.putAway = true;
    showBanners();
}

void Notifications::setBannersAllowed(bool allowed) {
    if (std::exchange(bannersAllowed_, allowed) != allowed) showBanners();
}

void Notifications::handleBanner(std::uint64_t number, const screen::Action& action, Done done) {
    if (action.kind != screen::Action::Kind::tap) return done({});
    if (action.element == ownPages::page) return open(number, std::move(done));
    if (action.element == ownPages::close) return done(dismiss(number).error());
    const NotificationAction chosen =
        posted_.at(number).request.content.actions.at(action.element - ownPages::firstButton);
    choose(number, chosen, std::move(done));
}

void Notifications::takeDefaultAction(std::uint64_t number, Done done) {
    if (!posted_.at(number).request.content.suppressesDefaultAction)
        return respond(number, kNotificationDefaultAction, std::move(done));
    home_log.info("Notification %d has no extension and no default action", number);
    done({});
}

void Notifications::choose(std::uint64_t number, const NotificationAction& action, Done done) {
    if (!action.authenticationRequired || !screen_.locked()) return perform(number, action.identifier, std::move(done));
    authentication_ = passcode_.request(
        [this, number, identifier = action.identifier](const Error& error) {
            if (!error && posted_.contains(number)) perform(number, identifier, {});
        },
        "It confirms \"" + action.title + "\".");
    done({});
}

void Notifications::perform(std::uint64_t number, const std::string& actionIdentifier, Done done) {
    if (!opened_ || opened_->number != number) return respond(number, actionIdentifier, std::move(done));
    const auto ended = [this, number, actionIdentifier](NotificationResponseOption option) {
        if (option == NotificationResponseOption::dismiss) respond(number, kNotificationDismissAction);
        if (option == NotificationResponseOption::dismissAndForward) respond(number, actionIdentifier);
    };
    opened_->respond({posted_.at(number).request, actionIdentifier}, ended, std::move(done));
}

// The default action brings the poster to the front if it is an app. For another action an app that is not there to
// hear it is launched into the background.
void Notifications::respond(std::uint64_t number, const std::string& actionIdentifier, Done done) {
    Posted posted = take(number);
    const NotificationResponse response{std::move(posted.request), actionIdentifier};
    const bool heard = posters.tell(posted.bundle, response);
    const bool opens = actionIdentifier == kNotificationDefaultAction;
    const AppRef app = AppRegistry::current()->bundleRecord(posted.bundle);
    if (!app || actionIdentifier == kNotificationDismissAction || (heard && !opens)) return done({});
    if (!heard && !app->service.empty()) posters.keepForNextCenter(posted.bundle, response);
    apps_.launch(posted.bundle, opens ? LaunchInto::foreground : LaunchInto::background, std::move(done));
}

Notifications::Posted Notifications::take(std::uint64_t number) {
    home_log.info("Notification %d has gone", number);
    Posted posted = std::move(posted_.extract(number).mapped());
    posted.banner.reset();
    if (opened_ && opened_->number == number) closeOpened();
    showBanners();
    return posted;
}

void Notifications::showBanners() {
    int room = bannersAllowed_ && !opened_ ? bannersMax : 0;
    for (auto entry = posted_.rbegin(); entry != posted_.rend(); ++entry)
        entry->second.banner->setSeen(!entry->second.putAway && room-- > 0);
}
