#pragma once

#include "Daemon/flicket-receive/AnnouncedItems.h"
#include "Daemon/flicket-receive/handlers/SDFlicketHandler.h"

// A kind of handler, whether it takes what a sender has announced, and its maker. Only the chosen one is made.
struct HandlerRow {
    HandlerKind kind;
    bool (*canHandleTransfer)(const AnnouncedItems& items);
    std::function<std::shared_ptr<SDFlicketHandler>(SDFlicketHandler::TransferRef, const HandlerKind&)> make;
};

// The first that takes a transfer gets it, so a particular kind stands before the general one that would take its items
// too.
std::vector<HandlerRow> handlerTable();
