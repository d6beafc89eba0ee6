#pragma once

#include "Daemon/flicket-receive/handlers/ImportHandler.h"
#include "platform/queues/Timer.h"

// Adds what the recording or the phone app has sent to the saved recordings, one after the other, and shows the first.
class SDFlicketHandlerVoxnote : public ImportHandler {
public:
    using ImportHandler::ImportHandler;

protected:
    void triggerImport() override;

private:
    void importRecording(const std::string& url, Date date, const Succeeded& done);
    void finishImport(bool allImported);

    std::optional<std::string> link_;
    std::optional<Timer> limit_;  // while the import is waited for
};
