#include "plinthos/OpenedNotification.h"

#include <algorithm>

#include "platform/plinthos/HomeLog.h"
#include "plinthos/DataSize.h"
#include "plinthos/OwnPages.h"

namespace {

constexpr double preferredHeightMax = 4000;
constexpr screen::LayerKind expanded = screen::LayerKind::expanded;

// The handler may destroy the object that holds it.
template <class Handler, class... Arguments>
void callCopyOf(Handler handler, Arguments... arguments) {
    handler(std::move(arguments)...);
}

}  // namespace

OpenedNotification::OpenedNotification(Compositor& compositor, std::uint64_t number, std::string bundleIdentifier,
                                       const NotificationRequest& request, Events events, Done opened)
    : number(number),
      bundleIdentifier_(std::move(bundleIdentifier)),
      events_(std::move(events)),
      opened_(std::move(opened)),
      head_(compositor, expanded, request.identifier, bundleIdentifier_,
            std::bind_front(&OpenedNotification::handleOwn, this)),
      body_(compositor, expanded, request.identifier, bundleIdentifier_,
            [this](const screen::Action& action, Done done) {
                if (action.kind == screen::Action::Kind::tapBeside) return handleOwn(action, std::move(done));
                guest_.handle(action, std::move(done));
            }),
      buttons_(compositor, expanded, request.identifier, bundleIdentifier_,
               std::bind_front(&OpenedNotification::handleOwn, this)),
      guest_(connectToGuest(usernotes::extensionService(request.content.categoryIdentifier)),
             static_cast<ExtensionHost&>(*this), [this] { lost(); }),
      startLimit_(Program::current().mainQueue, [this] { fail(posixError(posix::timedOut)); }) {
    startLimit_.arm(guestStartLimit);
    setActions(request.content.actions);
    replace(request);
    guest_->settle(lifetime_.guard([this](const Error& error) {
        if (!error) appeared();
    }));
}

OpenedNotification::~OpenedNotification() { opened_({}); }

void OpenedNotification::replace(const NotificationRequest& request) {
    head_.showPage(ownPages::notificationHead(bundleIdentifier_, request.content));
    guest_->receive(request);
}

void OpenedNotification::respond(NotificationResponse response, std::function<void(NotificationResponseOption)> ended,
                                 Done delivered) {
    guest_->respond(std::move(response),
                    lifetime_.guard([ended](NotificationResponseOption option, const Error&) { ended(option); }));
    guest_.settle([delivered] { delivered({}); });
}

void OpenedNotification::appeared() {
    appeared_ = true;
    startLimit_.cancel();
    for (Layer* layer : {&head_, &body_, &buttons_}) layer->setSeen(true);
    opened_({});
}

void OpenedNotification::lost() {
    if (appeared_) return callCopyOf(events_.closed);
    callCopyOf(events_.noExtension, std::exchange(opened_, nullptr));
}

void OpenedNotification::handleOwn(const screen::Action& action, Done done) {
    using enum screen::Action::Kind;
    if (action.kind == tap && action.element >= ownPages::firstButton)
        return callCopyOf(events_.actionChosen, actions_.at(action.element - ownPages::firstButton), std::move(done));
    if (action.kind == tap || action.kind == tapBeside) callCopyOf(events_.closed);
    done({});
}

void OpenedNotification::update(screen::Update update) {
    if (const Error error = body_.update(update).error()) fail(error);
}

void OpenedNotification::fail(Error error) {
    home_log.error("The extension of notification %d has failed: %{public}@", number, error);
    opened_(error);
    callCopyOf(events_.closed);
}

void OpenedNotification::setPreferredHeight(double points) {
    body_.changeInfo(
        [&](screen::LayerInfo& info) { info.preferredHeight = points > 0 ? std::min(points, preferredHeightMax) : 0; });
}

void OpenedNotification::setActions(std::vector<NotificationAction> actions) {
    if (actions.size() > notificationActionsMax) return fail(tooMuch("there are too many actions"));
    actions_ = std::move(actions);
    buttons_.showPage(ownPages::notificationActions(actions_));
}

void OpenedNotification::dismiss() { callCopyOf(events_.dismissed); }
