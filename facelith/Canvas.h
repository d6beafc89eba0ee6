#pragma once

#include "facelith/Look.h"
#include "platform/plinthos/Screen.h"

class MainLoop;

// The two ways in which Qt Quick draws a screen. They belong to Qt's thread.

// Draws pictures, with every animation at its end.
class PictureCanvas {
public:
    struct Picture {
        Bytes png;
        std::vector<std::string> flaws;  // a text that is cut or overlaps, a button off the screen or without a name
    };

    PictureCanvas();
    ~PictureCanvas();

    Result<Picture> draw(const screen::Screen& screen, const Look& look, double scale);

private:
    struct State;
    const std::unique_ptr<State> state_;
};

// What the user does in a window.
struct WindowInput {
    std::function<void(screen::LayerNumber, screen::Action)> acted;
    Task pressedHome, touched, closed;
};

// An ordinary window, named after the device.
class WindowCanvas {
public:
    WindowCanvas(const screen::Screen& screen, const Look& look, WindowInput input);
    ~WindowCanvas();

    Result<void> open();  // also again, after the user has closed it
    void update(const screen::Screen& screen, const screen::ScreenChange& change);
    void setLook(const Look& look);

private:
    struct State;
    const std::unique_ptr<State> state_;
};

// Qt's application, once and before any canvas.
enum class UseDisplay { never, ifThereIsOne };
void startQt(UseDisplay display);
// Starts Qt, and runs its events and the main queue for ever.
void runQtLoop(MainLoop& loop);
