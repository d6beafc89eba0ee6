#pragma once

#include "plinthos/Buttons.h"
#include "plinthos/Notifications.h"
#include "plinthos/RemoteAlerts.h"
#include "plinthos/RendererLink.h"
#include "plinthos/SystemWindows.h"
#include "plinthos/UserAlertStack.h"

// All that is on the screen, and the events that concern several parts of it. Main queue.
class Home {
public:
    Home(bool hasDisplay, WatchProcess watchProcess);

    // The user's input. Each counts as the last one.
    void act(screen::LayerNumber layer, const screen::Action& action, Done done);
    void pressHomeButton(Done done);
    void touch();
    void noteInput();

    void clearScreen(Done done);

private:
    void screenChanged(ScreenState::Change change);

    RendererLink renderer_;
    DisplayLayout layout_;

public:
    ScreenState state;
    Compositor compositor;
    PasscodePrompt passcode{compositor, layout_};
    UserAlertStack userAlerts{compositor};
    SystemWindows windows{compositor};
    Apps apps;
    Buttons buttons;
    Notifications notifications{compositor, state, passcode, apps};
    RemoteAlerts cards;
};
