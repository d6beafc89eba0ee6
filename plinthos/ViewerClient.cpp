/*
 * Serves one viewer by turning its remote requests into calls on Home. Requests that take time
 * hand their reply on to the part that does the work, while lists and simple commands are answered
 * on the spot. The object is exported on the viewer's connection, and Home must outlive it.
 */
#include "plinthos/ViewerClient.h"

namespace {

// Stands for the requester of an alert that belongs to nobody.
struct AnswerWhenUp final : plinthos::RemoteAlertObserver {
    explicit AnswerWhenUp(Done done) : done(std::move(done)) {}
    // The request that raised the alert gets its reply here, when the alert comes up.
    void activated() override { done({}); }
    void deactivated() override {}

    const Done done;
};

// Owned by its connection.
class ViewerClient final : public plinthos::ViewerRequests {
public:
    ViewerClient(Home& home, kondu::Connection& connection) : home_(home), connection_(connection) {}

    void watch(Done done) override {
        // There is room for one subscription, so a repeated request replaces the earlier one.
        watching_ = home_.compositor.addViewer(connection_.remote<plinthos::ScreenObserver>());
        done({});
    }
    void act(screen::LayerNumber layer, screen::Action action, Done done) override {
        home_.act(layer, action, std::move(done));
    }
    void pressHomeButton(Done done) override { home_.pressHomeButton(std::move(done)); }
    void touch(Done done) override {
        home_.touch();
        done({});
    }
    void closeWindow(Done done) override { home_.clearScreen(std::move(done)); }

    void alerts(Listed listed) override { listed(home_.cards.descriptions(), {}); }
    void dismissAlert(std::optional<std::uint64_t> number, Done done) override {
        // Without a number the top card is meant, and there may be none.
        Card* card = number ? home_.cards.find(*number) : home_.cards.top();
        if (!card)
            return done(makeError(plinthos::Failure::notFound, number ? "there is no such alert" : "no alert is up"));
        card->end({}, std::move(done));
    }
    void showAlert(PLSRemoteAlertDefinition definition, Dictionary userInfo, Done done) override {
        // The reply is copied into both the observer and the card's own data, so either can use
        // it. The card is then looked up again by number, as it may not be there any more.
        const Card* card = home_.cards.find(home_.cards.raise({std::move(definition),
                                                               {std::move(userInfo)},
                                                               connection_.peer(),
                                                               std::make_shared<AnswerWhenUp>(done),
                                                               done}));
        // Without this the caller would wait for as long as the card has to wait its turn.
        if (card && card->state() == Card::State::waiting) done({});
    }

    void notifications(Listed listed) override { listed(home_.notifications.descriptions(), {}); }
    void openNotification(std::uint64_t number, Done done) override {
        home_.noteInput();
        home_.notifications.open(number, std::move(done));
    }
    void dismissNotification(std::uint64_t number, Done done) override {
        home_.noteInput();
        // dismiss() has its result at once, so its error, or the lack of one, is the whole reply.
        done(home_.notifications.dismiss(number).error());
    }

    void openedURLs(kondu::Reply<std::vector<std::string>, Error> reply) override {
        reply(home_.apps.openedURLs(), {});
    }
    void suspendProgram(std::string bundleIdentifier, int process, Done done) override {
        home_.apps.suspend(bundleIdentifier, process, std::move(done));
    }

    void sendToApplication(std::string bundleIdentifier, ApplicationEvent event, App::Reported reply) override {
        home_.apps.send(bundleIdentifier, std::move(event), std::move(reply));
    }

    void openNotificationSettings(std::string bundleIdentifier, Done done) override {
        home_.notifications.openSettings(bundleIdentifier, std::move(done));
    }

    void pressSideButtonTwice(Done done) override {
        home_.noteInput();
        // Both presses travel as one request, so the time between them does not depend on the
        // connection.
        home_.buttons.pressTwice(PLSSideButtonKind, std::move(done));
    }

private:
    Home& home_;
    // A plain reference, since the connection owns this object and a shared pointer back would
    // keep both alive.
    kondu::Connection& connection_;
    // Goes with this object, so the viewer stops being served when its connection ends.
    Subscription watching_;
};

}  // namespace

void serveViewer(Home& home, kondu::Connection& connection) {
    connection.exportObject<plinthos::ViewerRequests>(std::make_shared<ViewerClient>(home, connection));
}
