#pragma once

#include "facelith/Look.h"
#include "platform/plinthos/Screen.h"

class MainLoop;

// What the user does in a window.
struct WindowInput {
    std::function<void(screen::LayerNumber, screen::Action)> acted;
    Task pressedHome, touched, closed;
};

// Draws a screen with Qt Quick: in a window, or as pictures. Belongs to Qt's thread.
class Canvas {
public:
    struct Picture {
        Bytes png;
        std::vector<std::string> flaws;  // a text that is cut or overlaps, a button off the screen or without a name
    };

    Canvas();
    ~Canvas();

    // With every animation at its end.
    Result<Picture> drawPicture(const screen::Screen& screen, const Look& look, double scale);

    // From then on this canvas draws no pictures.
    Result<void> openWindow(const screen::Screen& screen, const Look& look, WindowInput input);
    void update(const screen::Screen& screen, const screen::ScreenChange& change);
    void setLook(const Look& look);

private:
    struct State;
    const std::unique_ptr<State> state_;
};

// Qt's application, once and before any canvas. It uses the display where there is one and `display` allows it.
enum class UseDisplay { never, ifThereIsOne };
void startQt(UseDisplay display);
// Starts Qt, and runs its events and the main queue for ever.
void runQtLoop(MainLoop& loop);
