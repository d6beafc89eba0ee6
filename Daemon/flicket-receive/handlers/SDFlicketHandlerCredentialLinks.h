#pragma once

#include "Daemon/flicket-receive/handlers/SDFlicketHandler.h"
#include "vuvidir/SFSharablePassword.h"

// Takes passwords that were encrypted for the user's account, and saves them in the keychain. None is held in the
// clear for longer than it takes.
class SDFlicketHandlerCredentialLinks : public SDFlicketHandler {
public:
    using SDFlicketHandler::SDFlicketHandler;

protected:
    std::string titleOfSingleItem() const override;
    void updatePossibleActions() override;

private:
    void handleAction();

    mutable std::string displayName_;  // of the first; empty until that has been decrypted
};
