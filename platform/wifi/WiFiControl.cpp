#include "platform/wifi/WiFiControl.h"

#include "platform/kondu/Connection.h"
#include "platform/kondu/Proxy.h"

KONDU_INTERFACE(WiFiControl, "com.velmar.wifi.control", (join), (joinKnownNetwork), (leave), (status),
                (setHotspotSwitch), (hotspotPassword), (setHotspotPassword))

std::shared_ptr<WiFiControl> connectToWiFiControl(std::shared_ptr<Queue> queue) {
    return kondu::Connection::toService(kWiFiControlService, std::move(queue))->remote<WiFiControl>();
}
