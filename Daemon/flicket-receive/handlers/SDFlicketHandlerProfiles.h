#pragma once

#include "Daemon/flicket-receive/handlers/ImportHandler.h"

// Queues configuration profiles for the user's acceptance. Nothing is opened.
class SDFlicketHandlerProfiles : public ImportHandler {
public:
    using ImportHandler::ImportHandler;

protected:
    void triggerImport() override;

private:
    void queueFile(const std::string& url, const Succeeded& done);
};
