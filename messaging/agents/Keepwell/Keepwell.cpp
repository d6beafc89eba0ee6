/*
 * Answers store requests from entitled clients and deletes the unprotected database once the
 * device has been unlocked. An agent that starts before the first unlock waits for its
 * notification and then asks to end. One that starts later attempts the deletion when a request
 * comes in, ahead of the answer, so that the answer follows the switch. Everything runs on the
 * main queue, so a request never meets a half-done switch.
 */
#include "messaging/agents/Keepwell/Keepwell.h"

#include <algorithm>

#include "messaging/agents/common/AgentService.h"
#include "platform/chatter/store/KeepwellProtocol.h"
#include "platform/chatter/store/ProtectionMerge.h"
#include "platform/chatter/store/StoreRequestServer.h"
#include "platform/chatterbase/MessageSettings.h"
#include "platform/chatterbase/MessagingLog.h"
#include "platform/kondu/LauncherLine.h"
#include "platform/launch/NotifyName.h"
#include "platform/queues/Program.h"
#include "platform/settings/LockFacts.h"

namespace {

constexpr Log store_log{"Chatterstore"};
constexpr Duration pauseAfterFailedSwitch = 60s;

constexpr const char* databaseEntitlements[] = {"com.velmar.private.chattercore.interface.database-access",
                                                "com.velmar.private.chattercore.chatterstore.data-detection-access",
                                                "com.velmar.private.chattercore.chatterstore.database-access"};

// Admits the store's clients, and makes the switch to the real store at the first one after the unlock. Lives on the
// main queue.
class KeepwellAgent {
public:
    KeepwellAgent() {
        if (Facts().wasUnlockedSinceBoot()) {
            store_log.info("ProtectionMerge: postponing merge until first Kondu message for CPU boost");
        } else {
            store_log.info(
                "ProtectionMerge: device has not been unlocked since boot, registering for lock state notifications");
            firstUnlock_ = NotifyName(kVaultineFirstUnlockNotifyToken).observe(program_.mainQueue, [this] {
                store_log.info("ProtectionMerge: %{public}s notification", kVaultineFirstUnlockNotifyToken);
                endIfUnlocked();
            });
            endIfUnlocked();  // it may have come before the registration
        }
        if (const Result<void> set = Defaults(keepwell::serviceName).set("LogAllIOErrors", true); !set)
            store_log.error("Could not store LogAllIOErrors: %{public}@", set.error());
    }

private:
    // Goes by the lock state and not by the notification, so the constructor can call it too, and
    // a call that comes too early does nothing.
    void endIfUnlocked() {
        if (!Facts().wasUnlockedSinceBoot()) return;
        store_log.info("ProtectionMerge: device unlocked after boot, Keepwell dying");
        firstUnlock_.cancel();
        kondu::LauncherLine::current()->endWhenIdle();
    }

    void serve(const kondu::Message& request, kondu::Connection& client) {
        const kondu::Peer& peer = client.peer();
        // One of the entitlements is enough. A client with none is cut off without a reply, before
        // it can set off the switch.
        if (std::ranges::none_of(databaseEntitlements, [&](const char* name) { return peer.hasEntitlement(name); })) {
            warning_log.warning("Denying kondu connection, task does not have database entitlement  (%{public}@:%d)",
                                processNameOf(peer), peer.process);
            return client.invalidate();
        }
        // Held until the function returns, so it covers both the switch and the reply.
        const Subscription transaction = kondu::LauncherLine::current()->beginTransaction();
        switchProtectionIfDue();
        request.reply(server_.answer(request.body));
    }

    void switchProtectionIfDue() {
        // Looks for the database last, after the cheaper reasons to skip. Once it is deleted, this
        // same check keeps later requests from repeating the switch.
        if (firstUnlock_ || program_.engine.now() < nextTry_ || !Facts().wasUnlockedSinceBoot() ||
            !unprotectedDatabaseExists(program_.device))
            return;
        store_log.info("ProtectionDelete: device unlocked after boot and need to delete temp db");
        const Result<void> deleted = deleteUnprotectedDatabase(program_.device);
        if (!deleted) store_log.error("ProtectionDelete: has failed: %{public}@", deleted.error());
        // What counts is whether the database is still there, not what the deletion returned. If
        // it is, requests in the next 60 seconds are answered without another attempt, and no
        // completion is posted.
        if (unprotectedDatabaseExists(program_.device)) {
            nextTry_ = program_.engine.now() + pauseAfterFailedSwitch;
            return;
        }
        store_log.info("ProtectionDelete: notifying parleyd to rebuild chats");
        NotifyName(storeSwitchCompletedName).post();
    }

    Program& program_ = Program::current();
    StoreRequestServer server_{program_.device};
    Subscription firstUnlock_;
    // The earliest instant there is, so the first request need not wait.
    Instant nextTry_ = Instant::min();
    // Declared last, so everything that serve uses exists before the service does.
    AgentService service_{{.name = keepwell::serviceName},
                          [this](const kondu::Message& request, const std::shared_ptr<kondu::Connection>& client) {
                              serve(request, *client);
                          }};
};

}  // namespace

void keepwellMain() { Program::current().shared<KeepwellAgent>(); }
