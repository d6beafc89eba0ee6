/*
 * Publishes a provider that looks up the shared manager only when asked, so making the provider
 * does not make the manager.
 */
#include "Daemon/hashes/ContactHashRows.h"

#include "Daemon/hashes/SDFlicketContactHashManager.h"

namespace {

struct ManagerProvider final : ContactHashProvider {
    std::shared_ptr<ContactHashes> contactHashes() override { return SDFlicketContactHashManager::shared(); }
};

}  // namespace

void addContactHashRows(CoreRegistry&) { publishProvider<ContactHashProvider>(std::make_shared<ManagerProvider>()); }
