#pragma once

#include "platform/queues/Engine.h"
#include "platform/streams/Stream.h"

// A Stream over a connected stream socket, local or TCP. Writes go out from the caller's thread as far as the kernel
// takes them, and never raise SIGPIPE.
std::unique_ptr<Stream> makeSocketStream(Engine& engine, Descriptor socket);
