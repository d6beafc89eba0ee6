#pragma once

#include "platform/http/HttpServerConnection.h"

class SDFlicketConnection;

// Who serves an HTTP connection. The HTTP connection is kept alive, but not the one who serves it. For any queue of the
// program.
void setFlicketConnection(const std::shared_ptr<HttpServerConnection>& serverConnection,
                          std::weak_ptr<SDFlicketConnection> connection);
std::shared_ptr<SDFlicketConnection> getFlicketConnection(const HttpServerConnection& serverConnection);
void removeFlicketConnection(const HttpServerConnection& serverConnection);
