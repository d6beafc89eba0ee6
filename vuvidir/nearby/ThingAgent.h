#pragma once

#include "vuvidir/nearby/Sessions.h"

namespace nearby {

// Lets SFService and SFSession work in a program that is a thing of its own, with no conveyd behind it: they reach
// these sessions as they would the nearby agent's. Call it on the sessions' queue, before the first of them is
// activated.
void serveOwnSessions(std::shared_ptr<Sessions> sessions);

}  // namespace nearby
