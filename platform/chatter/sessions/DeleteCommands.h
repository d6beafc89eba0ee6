#pragma once

#include "platform/chatter/IMItem.h"

class Chatterhub;

// What tells the user's other devices of a deletion. It has one of three keys: "message", the GUIDs; "chat", a list of
// {"guid"}; "chat-clear", a list of {"guids"}, whose chats stay.

std::vector<Dictionary> piecesOfDeleteCommand(const Dictionary& command);  // each fits into a device message

// Of a chat only what was sent until the time of the deletion goes: the command may have waited for days.
Result<void> followDeleteCommand(Chatterhub& hub, const Dictionary& command, MessageTime deletedAt);
