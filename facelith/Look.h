#pragma once

#include "platform/plinthos/Display.h"

// All that decides how a screen looks, beside its pages.
struct Look {
    static Look ofThisDevice();
    static std::vector<const FactInfo*> facts();  // those that it is read from

    screen::Size size{400, 820};
    bool tablet = false, dark = false, lessMotion = false, rightToLeft = false;
    bool screenOn = true, locked = false;
    double textScale = 1;
    std::string deviceName;
    std::string time;  // for the status line; empty: the computer's
};
