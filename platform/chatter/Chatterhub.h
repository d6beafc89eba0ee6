#pragma once

#include "platform/chatter/Blocklist.h"
#include "platform/chatter/Herald.h"
#include "platform/chatter/IMDAccountController.h"
#include "platform/chatter/IMDChatRegistry.h"
#include "platform/chatter/IMDFileTransferCenter.h"
#include "platform/chatter/Intake.h"
#include "platform/chatter/Relaymoor.h"
#include "platform/chatter/StoreUpkeep.h"
#include "platform/chatter/UnsentJob.h"
#include "platform/chatter/store/Chatterstore.h"
#include "platform/chatter/transfers/Downloads.h"
#include "platform/chatterbase/IMDaemonProtocol.h"

class Program;

// The messaging service inside the daemon: its store, accounts, sessions, chats and transfers. Making it starts
// nothing and calls nobody; the daemon registers the services, then loads the accounts, then the chats. Lives on the
// main queue; owned by the daemon.
class Chatterhub {
public:
    Chatterhub(IMDaemonProtocol& daemon, Program& program);
    Chatterhub(const Chatterhub&) = delete;

    MessageTime currentServerTime() const;  // what is stored is dated by it
    std::string stringGUID() const;
    void reportInconsistency();  // the handler is called later
    // All that follows from a change of the store. Our own writes lead here by themselves.
    void storeChanged();

    IMDaemonProtocol& daemon;
    Program& program;

    Chatterstore store;
    IMDServiceController services;
    Herald herald{*this};
    UnsentJob unsent{*this};
    IMDChatRegistry chats{*this};
    IMDFileTransferCenter transfers{*this};
    Downloads downloads{*this};
    Blocklist blocked{*this};
    Intake intake{*this};
    Relaymoor relaymoor{*this};
    StoreUpkeep upkeep{*this};
    IMDAccountController accounts{*this};

    // Sees each item that was received or taken for sending, once it is stored.
    std::function<void(const IMItem&, const IMDChat&)> handled;
    // Called a moment after messages have come in, were read or were deleted.
    std::function<void()> countsMayHaveChanged;
    // Called when a session finds that its account is no longer the one that is signed in.
    std::function<void()> inconsistencyHandler;

private:
    const Subscription atExit_;
    Lifetime lifetime_;
};
