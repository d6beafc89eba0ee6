#pragma once

#include "Daemon/flicket-receive/handlers/SDFlicketHandler.h"

using HandlerFactory = std::function<std::shared_ptr<SDFlicketHandler>(const SDFlicketHandler::TransferRef&)>;

// The handlers in the order in which they are asked. The first that can handle a transfer gets it, so a particular
// one stands before the general one that would take its items too.
std::vector<HandlerFactory> handlerOrder();
