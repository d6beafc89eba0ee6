/*
 * Provides both ends of a repair. The service advertises its problem flags and owns a `Responder`,
 * for which it admits the peer, answers steps with the flags and stores the network that the
 * finish brings. The session leads from the other device by means of a `Dialogue`. Both tell their
 * client what happens through its progress handler.
 */
#include "vuvidir/SFDeviceRepair.h"

#include "platform/wifi/KnownNetworks.h"
#include "vuvidir/Errors.h"
#include "vuvidir/nearby/AdvertisementFields.h"
#include "vuvidir/setup/Dialogue.h"
#include "vuvidir/setup/OwnState.h"
#include "vuvidir/setup/Responder.h"
#include "vuvidir/setup/SetupSessionLog.h"

namespace {

class NearbyRepairService final : public SFDeviceRepairService, private setup::Responder::Owner {
public:
    void setProblemFlags(std::uint64_t flags) override {
        // Kept even before activation, as `activate` passes them on once there is a responder.
        // With 0 the action becomes empty.
        problems_ = flags;
        if (!responder_) return;
        responder_->service.setAction(flags == 0 ? Dictionary()
                                                 : Dictionary{{adField::actionType, SFDeviceActionRepair},
                                                              {adField::needsSetup, true},
                                                              {adField::problemFlags, flags}});
    }

    void activate() override {
        // `invalidateWithFlags` leaves `responder_` set, so a service starts once only, even after
        // its end.
        if (responder_) return;
        // The cast must happen here: `Owner` is a private base, to which `emplace` could not
        // convert.
        responder_.emplace(setup::Kind::repair, dispatchQueue, static_cast<Owner&>(*this));
        setProblemFlags(problems_);
        responder_->service.activateWithCompletion([](const Error& error) {
            if (error) setupSessionLog.error("### The repair service did not start: %@", error);
        });
    }

    void invalidateWithFlags(std::uint32_t) override {
        if (responder_) responder_->service.invalidate();
        lifetime_.reset();
    }

private:
    Result<void> admit(const SFSessionInfo& session) override {
        // To be proven in another way is not enough. A refused session is not taken, so `failed`
        // does not follow.
        return setup::isProvenOwnDevice(session) ? Error() : SFStatusError(kSFStatusNotProven);
    }

    Result<setup::Report> takeStep(std::uint32_t event) override {
        report(event);
        return setup::Report{.problems = problems_};
    }

    // An open network has nothing to remember.
    Result<void> keep(const setup::Settings& settings, const setup::Responder::Files&) override {
        const auto mode = settings.keepsKeyPrivate ? WiFiShareMode::keptPrivate : WiFiShareMode::shared;
        // A failure returns before the finish is reported; the responder then calls `failed`, and
        // the client hears `SFSetupEventError` instead.
        if (!settings.key.empty()) TRY(WiFiAddKnownNetwork(settings.network, settings.key, mode));
        report(SFSetupEventSetupFinished);
        return {};
    }

    void failed(const Error& error) override { report(SFSetupEventError, {{kSFSetupErrorKey, archive(error)}}); }

    void report(std::uint32_t event, Dictionary info = {}) {
        // Queued, so that the client's handler does not run inside a responder's call.
        // `progressHandler` is read only when the task runs, and the local copy stays alive even
        // if the handler replaces it.
        dispatchQueue->async(lifetime_.guard([=, this] {
            if (const SFSetupProgressHandler handler = progressHandler) handler(event, info);
        }));
    }

    std::uint64_t problems_ = 0;
    std::optional<setup::Responder> responder_;
    Lifetime lifetime_;
};

class NearbyRepairSession final : public SFDeviceRepairSession {
public:
    void activate() override {
        if (dialogue_.hasStarted()) return;
        setupSessionLog.info("Repair, flags 0x%x, %llu ms after the first sighting", repairFlags, triggerMs);
        // The dialogue gets its own copy, so a `progressHandler` that is set later does not reach
        // it.
        dialogue_.start(dispatchQueue, peerDevice, {.progress = progressHandler});
    }
    void invalidate() override { dialogue_.stop(); }
    std::string qdnIdentifier() const override { return dialogue_.peer().qdnIdentifier; }

private:
    setup::Dialogue dialogue_{setup::Kind::repair};
};

struct NearbyRepairProvider final : SFDeviceRepairProvider {
    std::unique_ptr<SFDeviceRepairService> makeService() override { return std::make_unique<NearbyRepairService>(); }
    std::unique_ptr<SFDeviceRepairSession> makeSession() override { return std::make_unique<NearbyRepairSession>(); }
};

}  // namespace

std::shared_ptr<SFDeviceRepairProvider> SFDeviceRepairProviderCreate() {
    return std::make_shared<NearbyRepairProvider>();
}
