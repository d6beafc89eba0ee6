#include "plinthos/Home.h"

#include "platform/launch/NotifyName.h"
#include "platform/plinthos/PlinthosServices.h"

Home::Home(bool hasDisplay, WatchProcess watchProcess)
    : state([this](ScreenState::Change change) { screenChanged(change); }),
      compositor([this, hasDisplay](bool showsPages) { renderer_.screenChanged(hasDisplay && showsPages); }),
      apps(compositor, state, std::move(watchProcess)),
      cards(compositor, layout_, state, [this] { notifications.setBannersAllowed(cards.allowBanners()); }) {
    compositor.setScreenOn(state.on());
}

void Home::act(screen::LayerNumber layer, const screen::Action& action, Done done) {
    if (action.kind != screen::Action::Kind::measured) noteInput();
    compositor.act(layer, action, std::move(done));
}

void Home::pressHomeButton(Done done) {
    const bool wasOn = state.on();
    touch();
    if (!wasOn || notifications.closeOpened()) return done({});
    if (Card* card = cards.top()) return card->pressHomeButton(std::move(done));
    apps.sendFrontToBackground(std::move(done));
}

void Home::touch() {
    noteInput();
    PLSUndimScreen();
    state.refresh();
}

void Home::noteInput() {
    const Duration now = Program::current().engine.now().time_since_epoch();
    NotifyName(plinthos::lastInputName).setState(std::max(now, 1ns).count());
}

void Home::clearScreen(Done done) {
    passcode.cancel();
    userAlerts.dismissAll();
    windows.putAway();
    notifications.putBannersAway();
    notifications.closeOpened();
    cards.endAll();
    apps.sendFrontToBackground(std::move(done));
}

void Home::screenChanged(ScreenState::Change change) {
    if (change.wentDark) {
        passcode.cancel();
        notifications.closeOpened();
        cards.endShown();
    }
    if (change.unlocked) {
        notifications.forgetChoice();
        passcode.deviceWasUnlocked();
    }
    apps.screenChanged();
    compositor.setScreenOn(state.on());
    cards.advanceSoon();
}
