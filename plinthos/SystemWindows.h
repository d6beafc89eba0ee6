#pragma once

#include <list>

#include "platform/kondu/Connection.h"
#include "plinthos/Compositor.h"

// The windows of system-UI services. Each lasts as long as its connection.
class SystemWindows {
public:
    explicit SystemWindows(Compositor& compositor);
    ~SystemWindows();

    void open(const std::shared_ptr<kondu::Connection>& connection);
    void putAway();  // each is unseen until it has a new page

private:
    class Window;

    Compositor& compositor_;
    std::list<Window> windows_;
};
