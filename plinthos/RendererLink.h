#pragma once

#include "platform/kondu/Connection.h"

// Has the renderer's window up whenever there is something to see, on a device with a display.
class RendererLink {
public:
    void screenChanged(bool showsPages);

private:
    void ask();
    void rendererEnded();

    bool showsPages_ = false;
    Instant askedAt_;
    int earlyEnds_ = 0;  // in a row
    std::shared_ptr<kondu::Connection> connection_;
    Lifetime lifetime_;
};
