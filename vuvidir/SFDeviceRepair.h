#pragma once

#include "vuvidir/Queues.h"
#include "vuvidir/nearby/SFDevice.h"
#include "vuvidir/setup/SetupEvents.h"

// What is wrong with a device, as it tells those around it.
enum SFProblemFlags : std::uint64_t {
    SFProblemAny = 0x1,  // beside every other
    SFProblemNimbrel = 0x2,
    SFProblemTrovel = 0x4,
    SFProblemDwellora = 0x8,
    SFProblemWiFi = 0x10,
    SFProblemFixing = 0x20,
    SFProblemWiFiPerf = 0x40,
    SFProblemInternet = 0x80,
    SFProblemHardware = 0x100,
    SFProblemBluetooth = 0x200,
    SFProblemThermal = 0x400,
    SFProblemRecovery = 0x800,
    SFProblemStereoNotFound = 0x1000,
    SFProblemStereoVersion = 0x2000,
    SFProblemStereoError = 0x4000,
    SFProblemVPN = 0x8000,
    SFProblem8021x = 0x10000,
    SFProblemQDP = 0x20000,
    SFProblemNetworkProfile = 0x40000,
    SFProblemNetworkNotShareable = 0x80000,
    SFProblemNetworkProfileRequired = 0x100000,
};

// Both ends of a repair. Set the fields, then activate; from then on the object lives on its queue. The handler comes
// there, never inside a call, and may invalidate or destroy it. After invalidation or destruction nothing runs.

// Offers this device's problems to the devices around it, and lets one of its account mend them.
struct SFDeviceRepairService {
    virtual ~SFDeviceRepairService() = default;

    std::shared_ptr<Queue> dispatchQueue = SFMainQueue();
    SFSetupProgressHandler progressHandler;

    virtual void setProblemFlags(std::uint64_t flags) = 0;  // at any time; at first 0
    virtual void activate() = 0;
    virtual void invalidateWithFlags(std::uint32_t flags) = 0;
};

// Mends a device that is near.
struct SFDeviceRepairSession {
    virtual ~SFDeviceRepairSession() = default;

    std::shared_ptr<Queue> dispatchQueue = SFMainQueue();
    SFSetupProgressHandler progressHandler;
    SFDevice peerDevice;
    std::weak_ptr<void> presentingViewController;  // the session presents nothing
    std::uint32_t repairFlags = 0;
    std::uint64_t triggerMs = 0;  // from the peer's first sighting until now

    virtual void activate() = 0;
    virtual void invalidate() = 0;
    virtual std::string qdnIdentifier() const = 0;  // of the peer; empty until it is known
};

// Published in a Program that can repair and be repaired. Without it a device's problems are told to its own programs
// only, and it mends nobody's.
struct SFDeviceRepairProvider {
    virtual ~SFDeviceRepairProvider() = default;
    virtual std::unique_ptr<SFDeviceRepairService> makeService() = 0;
    virtual std::unique_ptr<SFDeviceRepairSession> makeSession() = 0;
};

// The real ends, which talk over the nearby link; of the library vuvidir_dialogue. They need
// kSFEntitlementSession.
std::shared_ptr<SFDeviceRepairProvider> SFDeviceRepairProviderCreate();
