#pragma once

#include "platform/plinthos/RemoteAlert.h"
#include "platform/values/Error.h"

class PLSRemoteAlertHandle;

// Called on a queue of the handle's: hop onto your own.
struct PLSRemoteAlertHandleObserver {
    virtual ~PLSRemoteAlertHandleObserver() = default;
    virtual void remoteAlertHandleDidActivate(const std::shared_ptr<PLSRemoteAlertHandle>&) {}
    virtual void remoteAlertHandleDidDeactivate(const std::shared_ptr<PLSRemoteAlertHandle>&) {}
    // Once, and last. Without an error the card has simply gone.
    virtual void remoteAlertHandleDidInvalidateWithError(const std::shared_ptr<PLSRemoteAlertHandle>&, const Error&) {}
};

// Raises one card. For any queue; the program needs the entitlement plinthos::alertsEntitlement. A handle that is
// dropped leaves its card up, and its observers go on hearing of it; the card goes with the program.
class PLSRemoteAlertHandle {
public:
    // nullptr on a device without a home screen.
    static std::shared_ptr<PLSRemoteAlertHandle> newHandleWithDefinition(PLSRemoteAlertDefinition definition,
                                                                         PLSRemoteAlertConfigurationContext context);
    virtual ~PLSRemoteAlertHandle() = default;

    virtual void addObserver(std::weak_ptr<PLSRemoteAlertHandleObserver> observer) = 0;
    virtual void removeObserver(const PLSRemoteAlertHandleObserver& observer) = 0;

    virtual void activateWithContext() = 0;  // there is no context to give; only the first call counts
    virtual void invalidate() = 0;           // takes the card down; the observers hear nothing more
};
