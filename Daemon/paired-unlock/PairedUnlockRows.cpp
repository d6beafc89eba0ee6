#include "Daemon/paired-unlock/PairedUnlockRows.h"

#include "Daemon/core/CoreRegistry.h"
#include "Daemon/paired-unlock/SDUnlockKonduSession.h"
#include "Daemon/paired-unlock/key/SDUnlockKeyManager.h"
#include "Daemon/paired-unlock/lock/WatchLockManager.h"
#include "platform/queues/Program.h"
#include "platform/settings/DeviceFacts.h"

namespace {

// The one place where the class decides. A watch never has a key manager: that would start a key exchange of its own
// while it is being paired, and could abort the pairing.
std::shared_ptr<SDUnlockSessionManager> ownUnlockManager() {
    Program& program = Program::current();
    if (const auto manager = program.find<SDUnlockSessionManager>()) return manager;
    if (Facts().get(facts::deviceClass) == "watch")
        program.publish<SDUnlockSessionManager>(WatchLockManager::start());
    else
        program.publish<SDUnlockSessionManager>(SDUnlockKeyManager::sharedKeyManager());
    return program.find<SDUnlockSessionManager>();
}

Result<CompanionRow::Object> makeUnlockManager(const CompanionRow::Request& request) {
    const auto session = std::make_shared<SDUnlockKonduSession>(ownUnlockManager, request.finished);
    return CompanionRow::Object{kondu::targetOf<SFUnlockProtocol>(session), [session] { session->invalidate(); }};
}

}  // namespace

void addPairedUnlockRows(CoreRegistry& registry) {
    registry.features.push_back(
        {.name = "paired unlock", .order = startOrder::pairedUnlock, .wanted = isNoAudioAccessory, .make = [] {
             ownUnlockManager();
             return nullptr;
         }});
    registry.companionObjects.push_back({CompanionRow::Kind::unlockManager, makeUnlockManager});
}
