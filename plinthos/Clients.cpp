/*
 * Turns the requests of connected clients into calls on the parts of Home. Each serve function
 * exports one object per connection, and that object keeps the Subscriptions for what its client
 * has asked for. When the object goes, its members release those claims, which is how a vanished
 * client's prompts, alerts and button claims disappear. Assigning a new Subscription to the same
 * member gives up the earlier claim.
 */
#include "plinthos/Clients.h"

namespace {

// These are owned by their connection.

class HomeClient final : public plinthos::HomeRequests {
public:
    HomeClient(Home& home, kondu::Connection& connection) : home_(home), connection_(connection) {}

    void isAlive(Done reply) override { reply({}); }
    // The prompt lasts only as long as prompt_ holds it, so it cannot outlive its client.
    void requestPasscodeUnlock(Done reply) override { prompt_ = home_.passcode.request(reply); }
    void launchApplication(std::string bundleIdentifier, LaunchInto where, Done reply) override {
        home_.apps.launch(bundleIdentifier, where, std::move(reply));
    }
    void openURL(std::string bundleIdentifier, std::string url, Done reply) override {
        home_.apps.openURL(bundleIdentifier, url, std::move(reply));
    }
    void applications(kondu::Reply<std::vector<ApplicationInfo>, Error> reply) override {
        // A single answer with the states as last announced; apps still launching are not in it
        // yet.
        reply(home_.apps.states(), {});
    }
    void watchApplications() override {
        // Apps::observe first sends the present states, so a client that watches need not ask for
        // them as well.
        watching_ = home_.apps.observe(connection_.remote<plinthos::ApplicationObserver>());
    }

private:
    Home& home_;
    kondu::Connection& connection_;
    Subscription prompt_, watching_;
};

class AlertClient final : public plinthos::AlertRequests {
public:
    AlertClient(Home& home, kondu::Connection& connection) : home_(home), connection_(connection) {}

    void raiseRemoteAlert(PLSRemoteAlertDefinition definition, PLSRemoteAlertConfigurationContext context,
                          Done ended) override {
        const std::uint64_t number =
            home_.cards.raise({std::move(definition), std::move(context), connection_.peer(),
                               connection_.remote<plinthos::RemoteAlertObserver>(), std::move(ended)});
        // raise only queues the card and gives its number. This ties the card to the client, so
        // that losing the connection ends it.
        alert_ = home_.cards.endOnCancel(number);
    }
    void showUserAlert(UserAlert alert, UserAlertStack::Answered answered) override {
        alert_ = home_.userAlerts.show(alert, connection_.peer(), std::move(answered));
    }

private:
    Home& home_;
    kondu::Connection& connection_;
    // Shared by remote alerts and user alerts, so a client has one at a time and the next replaces
    // it.
    Subscription alert_;
};

class ButtonClient final : public plinthos::ButtonRequests {
public:
    ButtonClient(Home& home, kondu::Connection& connection) : buttons_(home.buttons), connection_(connection) {}

    void consumePresses(int buttonKind, int priority) override {
        // The process comes from the connection, not from the client's message, and serves the
        // log.
        held_ = buttons_.consume(buttonKind, priority, connection_.peer().process,
                                 connection_.remote<plinthos::ButtonObserver>());
    }

    void suppressWalletPreArm(std::string reason, Done reply) override {
        // The new claim is made before the old one is released. A client that suppresses twice
        // takes the count from 1 to 2 and back to 1, never through 0.
        held_ = buttons_.suppressWalletPreArm(reason, connection_.peer().process);
        reply({});
    }

private:
    Buttons& buttons_;
    kondu::Connection& connection_;
    // Holds either a consumer or a suppression: asking for one gives up the other.
    Subscription held_;
};

class CenterClient final : public usernotes::CenterRequests {
public:
    CenterClient(Home& home, kondu::Connection& connection)
        : notifications_(home.notifications), connection_(connection) {}

    void attach(std::string bundleIdentifier) override {
        // Kept because the later requests name no bundle; they all act on the one given here, so
        // attach has to come first.
        bundle_ = std::move(bundleIdentifier);
        attached_ = notifications_.posters.attach(bundle_, connection_.remote<usernotes::CenterObserver>());
    }
    void add(NotificationRequest request, Done reply) override {
        // The result's error is the whole answer, and it is empty when the request was accepted.
        reply(notifications_.add(bundle_, std::move(request)).error());
    }
    void replace(NotificationRequest request, Done reply) override {
        reply(notifications_.replace(bundle_, std::move(request)).error());
    }
    void remove(std::optional<std::vector<std::string>> identifiers) override {
        notifications_.remove(bundle_, identifiers);
    }
    void delivered(kondu::Reply<std::vector<NotificationRequest>, Error> reply) override {
        reply(notifications_.delivered(bundle_), {});
    }

private:
    Notifications& notifications_;
    kondu::Connection& connection_;
    std::string bundle_;
    Subscription attached_;
};

}  // namespace

void serveHomeClient(Home& home, kondu::Connection& connection) {
    connection.exportObject<plinthos::HomeRequests>(std::make_shared<HomeClient>(home, connection));
}

void serveAlertClient(Home& home, kondu::Connection& connection) {
    connection.exportObject<plinthos::AlertRequests>(std::make_shared<AlertClient>(home, connection));
}

void serveButtonClient(Home& home, kondu::Connection& connection) {
    connection.exportObject<plinthos::ButtonRequests>(std::make_shared<ButtonClient>(home, connection));
}

void serveCenterClient(Home& home, kondu::Connection& connection) {
    connection.exportObject<usernotes::CenterRequests>(std::make_shared<CenterClient>(home, connection));
}
