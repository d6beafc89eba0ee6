#pragma once

#include "platform/chatterbase/Capabilities.h"
#include "platform/kondu/Call.h"

class Chatterhub;

// Which listener messages are worth waking an app for, and how it is woken. For the main queue.

struct LaunchDecision {
    bool launch = false;
    bool dump = false;  // unless it launches the messages app, the invocation is not worth keeping
};

LaunchDecision shouldLaunchTextAppForInvocation(Chatterhub& hub, const kondu::Call& invocation);
bool shouldLaunchVCAppForInvocation(const kondu::Call& invocation);

// The messages app comes up in the background. For a call app a notify name is posted.
void launchAppForCapability(Chatterhub& hub, Capabilities mask);
