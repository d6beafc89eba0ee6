#pragma once

#include <functional>

#include "platform/plinthos/Scene.h"

// The two ends of a program's own layer of the screen, be it a card, an extension, a window or an app. Both belong to
// the main queue.
namespace screen {

// Takes the program's pages. It may be kept for any time; once the layer has gone its calls do nothing.
struct Stage {
    virtual ~Stage() = default;
    virtual void show(Update update) = 0;
    // A page cannot be made. Ends the layer with this error.
    virtual void fail(Error error) = 0;
};

// What fills a layer.
struct Content {
    virtual ~Content() = default;
    virtual void appear() = 0;
    virtual void handle(const Action& action) = 0;
    // Once after each appear(), however the layer ends.
    virtual void disappear() = 0;
};

using MakeContent = std::function<std::shared_ptr<Content>(std::shared_ptr<Stage>)>;

}  // namespace screen
