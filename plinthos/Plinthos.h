#pragma once

#include "platform/queues/Lifetime.h"
#include "platform/queues/Time.h"

// What the home process gets from the computer.
struct PlinthosOptions {
    bool hasDisplay = false;  // so that the renderer is asked for a window
    // Tells of the end of a process, on the main queue, while the subscription is held.
    std::function<Subscription(int process, Task ended)> watchProcess;
};

PlinthosOptions optionsOfThisComputer();

void startPlinthos(const PlinthosOptions& options);
