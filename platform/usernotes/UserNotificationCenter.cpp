/*
 * Carries one bundle's notifications to the home process over a standing line, and brings the
 * answers back to the queue. Adding starts the line, while replacing, removing and listing use it
 * only if it already runs. added_ keeps a copy of what was added here until a response or a
 * removal comes in, and when the home process ends, whatever is left there is reported to the
 * delegate as dismissed.
 */
#include "platform/usernotes/UserNotificationCenter.h"

#include "platform/plinthos/HomeProcess.h"

using usernotes::CenterRequests;

UserNotificationCenter::UserNotificationCenter(std::string bundleIdentifier, std::shared_ptr<Queue> queue)
    : queue_(std::move(queue)),
      line_(
          CenterRequests::service, queue_,
          [this, bundleIdentifier](kondu::Connection& connection) {
              connection.exportObject<CenterObserver>(plinthos::unowned<CenterObserver>(*this));
              // attach has to be the first call on a connection, so it is sent while the
              // connection is set up, with the observer already exported.
              connection.remote<CenterRequests>()->attach(bundleIdentifier);
          },
          [this] { homeProcessEnded(); }) {}

void UserNotificationCenter::requestAuthorization(std::function<void(bool granted)> done) {
    // Nobody is asked: the answer is true, but it comes through the queue and not inside this
    // call.
    later([done = std::move(done)] { done(true); });
}

void UserNotificationCenter::addNotificationRequest(NotificationRequest request, Done done) {
    // Calling an empty std::function throws, so a missing one becomes one that does nothing.
    if (!done) done = [](const Error&) {};
    if (const Error refusal = plinthos::checkHomeScreen().error()) return later([done, refusal] { done(refusal); });
    line_.starting()->remote<CenterRequests>()->add(request, lifetime_.guard([this, request, done](const Error& error) {
        const Error explained = plinthos::explainLoss(error);
        // One that was under way when the home process ended is told as dismissed, like those that had arrived.
        if (!error || explained.underlying()) added_[request.identifier] = request;
        // Runs last, so that added_ is up to date if done calls back into the centre.
        done(explained);
    }));
}

void UserNotificationCenter::replaceContentForRequestWithIdentifier(std::string identifier, NotificationContent content,
                                                                    Done done) {
    if (!done) done = [](const Error&) {};
    const auto connection = line_.ifRunning();
    // Notifications don't outlive the home process, so without one there is nothing to replace,
    // and no reason to start it.
    if (!connection)
        return later([done] { done(makeError(plinthos::Failure::notFound, "there is no such notification")); });
    const NotificationRequest request{std::move(identifier), std::move(content)};
    connection->remote<CenterRequests>()->replace(request, lifetime_.guard([this, request, done](const Error& error) {
        // After a failure the old content stays, and is what a later dismissal would report.
        if (!error) added_[request.identifier] = request;
        done(plinthos::explainLoss(error));
    }));
}

void UserNotificationCenter::removeNotificationsWithIdentifiers(std::vector<std::string> identifiers) {
    remove(std::move(identifiers));
}

void UserNotificationCenter::removeAllNotifications() { remove(std::nullopt); }

void UserNotificationCenter::getDeliveredNotifications(std::function<void(std::vector<NotificationRequest>)> done) {
    const auto connection = line_.ifRunning();
    if (!connection) return later([done] { done({}); });
    connection->remote<CenterRequests>()->delivered(lifetime_.guard(
        [done](std::vector<NotificationRequest> requests, const Error&) { done(std::move(requests)); }));
}

void UserNotificationCenter::responded(NotificationResponse response) {
    // Wanting the settings doesn't end a notification, so it stays in added_.
    if (response.actionIdentifier == kNotificationSettingsAction) {
        if (delegate) delegate->openSettingsForNotification(response.request);
        return;
    }
    // Erased first, because the delegate may count on the notification being gone. From
    // homeProcessEnded the entry is already out, and erasing an absent key does nothing.
    added_.erase(response.request.identifier);
    if (delegate) delegate->didReceiveResponse(response);
}

void UserNotificationCenter::removed(std::string identifier) { added_.erase(identifier); }

void UserNotificationCenter::homeProcessEnded() {
    auto tell = lifetime_.guard([this](const NotificationRequest& request) {
        responded({request, kNotificationDismissAction});
    });
    // The loop runs over the old map while added_ is already empty, so a delegate that adds
    // notifications during its call doesn't disturb the iteration.
    for (const auto& [identifier, request] : std::exchange(added_, {})) tell(request);
}

void UserNotificationCenter::remove(std::optional<std::vector<std::string>> identifiers) {
    // added_ isn't touched here: its entries go when the home process reports them to removed.
    if (const auto connection = line_.ifRunning()) connection->remote<CenterRequests>()->remove(std::move(identifiers));
}

void UserNotificationCenter::later(Task task) {
    queue_->assertCurrent();
    queue_->async(lifetime_.guard(std::move(task)));
}
