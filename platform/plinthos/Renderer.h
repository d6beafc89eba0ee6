#pragma once

#include "platform/kondu/Interface.h"

// The service of the program that draws the screen, which it learns as a ScreenViewer.
struct Renderer {
    static constexpr const char* service = "com.velmar.facelith";

    virtual ~Renderer() = default;
    // From the home process (plinthos::homeEntitlement), where the device has a display: whenever the screen stops
    // being empty, and again when the renderer has ended while it is not.
    virtual void showWindow() = 0;
    // From a viewer (plinthos::viewerEntitlement): a PNG of the screen as it is now.
    virtual void drawPicture(kondu::Reply<Bytes, Error> reply) = 0;
};
template <>
const kondu::Interface& kondu::interfaceOf<Renderer>();
