/*
 * Reads each received profile and queues its data for acceptance, one file after the other.
 * forEachItem drives queueFile, which has to call done on each path, or the walk would stop there.
 * A file that fails has its reason noted, and the rest are still tried.
 */
#include "Daemon/flicket-receive/handlers/SDFlicketHandlerProfiles.h"

#include "platform/libraries/ProfileConnection.h"
#include "platform/urls/Urls.h"
#include "vuvidir/Logs.h"

void SDFlicketHandlerProfiles::triggerImport() {
    forEachItem(std::bind_front(&SDFlicketHandlerProfiles::queueFile, this),
                [this](bool allQueued) { complete({.success = allQueued}); });
}

void SDFlicketHandlerProfiles::queueFile(const std::string& url, const Succeeded& done) {
    // Success is the connection's answer, not merely a file that could be read.
    const auto queued = onMainQueue([=, this](const Result<void>& result) {
        if (!result) {
            flicket_log.error("Failed to queue file data for acceptance %@ with error: %@", url, result.error());
            noteWhyNotImported(result.error());
        }
        done(static_cast<bool>(result));
    });
    readItem(url, ProfileConnection::fileSizeMax, [=, this](const Result<Bytes>& data) {
        if (!data) {
            flicket_log.error("Failed to load data for %@ with error: %@", url, data.error());
            noteWhyNotImported(data.error());
            // Ends this file here, as there is nothing to queue.
            return done(false);
        }
        Program::current().shared<ProfileConnection>()->queueFileDataForAcceptance(entryIdentifier(*transfer, url),
                                                                                   *data, *pathOfFileURL(url), queued);
    });
}
