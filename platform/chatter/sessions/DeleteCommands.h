#pragma once

#include "platform/chatter/IMItem.h"

class Chatterhub;
class IMDMessageStore;

// What tells the user's other devices of a deletion: under "message" the GUIDs of all that has gone here, with their
// "senders" in the same order, since a stranger may have given an old GUID to something new. A whole chat also stands
// in "chat", a list of {"guid"}, or in "chat-clear", a list of {"guids"}, if it stays. Elsewhere it may have more
// messages, which this device lacks and its user did not mean: they stay there.

std::vector<Dictionary> piecesOfDeleteCommand(const Dictionary& command, IMDMessageStore& store);  // each fits a letter
Result<void> followDeleteCommand(Chatterhub& hub, const Dictionary& command);
