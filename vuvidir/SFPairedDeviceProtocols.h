#pragma once

#include "platform/kondu/Interface.h"

inline constexpr const char* kSFPairedDeviceServiceName = "com.velmar.conveyd.paireddevice";

// For a program that shows the watch's charging. Any program may connect. This device has no such display, so most of
// it does nothing.
struct SFPairedDeviceDaemonInterface {
    virtual ~SFPairedDeviceDaemonInterface() = default;

    // The latest that the watch has sent.
    virtual void requestAnimationDateWithCompletion(kondu::Reply<std::optional<Date>, Error> completion) = 0;
    virtual void sendAnimationDate(Date date) = 0;
    virtual void initialViewControllerDidAppear() = 0;
    virtual void initialViewControllerDidDisappear() = 0;
    virtual void sendDismissUIWithReason(std::int64_t reason) = 0;
    virtual void sendDashboardEntryWithName(std::string name, Dictionary dict) = 0;
    virtual void triggerChargingUIWithDismissHandler(kondu::Reply<Error> dismissHandler) = 0;
};
template <>
const kondu::Interface& kondu::interfaceOf<SFPairedDeviceDaemonInterface>();

// The daemon never calls its clients.
struct SFPairedDeviceClientInterface {
    virtual ~SFPairedDeviceClientInterface() = default;
};
template <>
const kondu::Interface& kondu::interfaceOf<SFPairedDeviceClientInterface>();
