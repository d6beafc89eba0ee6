#pragma once

#include "Daemon/flicket-receive/handlers/SDFlicketHandler.h"

// Base of the handlers that import files into a library of the device, and then show them in its app.
class ImportHandler : public SDFlicketHandler {
public:
    using SDFlicketHandler::SDFlicketHandler;

protected:
    void updatePossibleActions() override;
    void noteOutcome(SFFlicketReceivedItem& item, bool imported) const override { item.isImported = imported; }
    virtual SFFlicketAction importAction();
    virtual void triggerImport() = 0;  // ends in complete()

    // For the file's entry in its library: an import that the daemon's end has cut short makes no second one.
    static Uuid entryIdentifier(const SFFlicketTransfer& transfer, const std::string& url);
    void noteWhyNotImported(const Error& error);
    // A symbolic link is refused: the sender chose where it leads.
    void readItem(const std::string& url, std::size_t sizeMax, std::function<void(const Result<Bytes>&)> then);
    // Opens the link, if there is one. The result is good when all was imported and the link has opened.
    void showAndComplete(const std::optional<std::string>& link, bool allImported);
};
