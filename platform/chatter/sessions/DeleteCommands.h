#pragma once

#include "platform/chatter/IMItem.h"

class Chatterhub;

// What tells the user's other devices of a deletion. It has one of three keys: "message", the GUIDs, with their
// "senders" in the same order; "chat", a list of {"guid"}; "chat-clear", a list of {"guids"}, whose chats stay. With a
// group goes who is in it, under "members". A stranger may have given an old GUID to something new, which a device
// without the history doesn't notice: so what belongs to others than the command says stays.

std::vector<Dictionary> piecesOfDeleteCommand(const Dictionary& command);  // each fits into a device message

// Of a chat only what was sent until the time of the deletion goes: the command may have waited for days.
Result<void> followDeleteCommand(Chatterhub& hub, const Dictionary& command, MessageTime deletedAt);
