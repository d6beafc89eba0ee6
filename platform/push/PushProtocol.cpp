/*
 * Places the enabled topics file in the device's library folder and binds both push interfaces to
 * their names and methods.
 */
#include "platform/push/PushProtocol.h"

#include "platform/kondu/Proxy.h"
#include "platform/queues/Device.h"

SettingsFile push::enabledTopicsFile(const Device& device) {
    return SettingsFile(device.libraryFolder() / "Push/topics.plist", WhenDamaged::startAfresh);
}

KONDU_INTERFACE(push::CourierPush, "com.velmar.courier.push", (listen), (pushHere))

KONDU_INTERFACE(push::CourierPushClient, "com.velmar.courier.push.client", (receive))
