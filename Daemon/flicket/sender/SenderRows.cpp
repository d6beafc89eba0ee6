#include "Daemon/flicket/sender/SenderRows.h"

#include "Daemon/core/CoreRegistry.h"
#include "Daemon/flicket/sender/GeneratedFiles.h"
#include "Daemon/flicket/sender/ReceiverProber.h"
#include "Daemon/flicket/sender/SDFlicketSession.h"
#include "platform/queues/Program.h"

void addSenderRows(CoreRegistry& registry) {
    GeneratedFiles::removeLeftovers();
    Program::current().publish<PeerProber>(std::make_shared<ReceiverProber>());
    // The daemon runs as its clients' user and in no sandbox, so it has no use for their sandbox extensions.
    registry.workers.sender = [](const SFNode& person, Array items, Dictionary /*sandboxExtensions*/) {
        return std::make_shared<SDFlicketSession>(person, std::move(items));
    };
}
