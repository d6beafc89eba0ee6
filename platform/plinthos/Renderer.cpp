/*
 * Describes the Renderer interface to kondu: its service name and two calls.
 */
#include "platform/plinthos/Renderer.h"

#include "platform/kondu/Proxy.h"

KONDU_INTERFACE(Renderer, "com.velmar.facelith", (showWindow), (drawPicture))
