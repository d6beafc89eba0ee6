#pragma once

#include "lumend/MSMSGAServiceConnection.h"
#include "lumend/MSQuolmAlbumConveyDaemon.h"

// Runs the row of that name, on the main queue. False: there is none.
bool serveAlbumRequest(std::string_view name, MSMSGAServiceConnection& connection, kondu::Message request);
