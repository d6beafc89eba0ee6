#pragma once

#include "platform/values/Error.h"

// The dashboard records of the hotspot and of connect-back streams, and diagnostic dumps. For any queue of the daemon.

void logTetheringSuccess(const std::optional<std::string>& targetModel, const std::optional<std::string>& sourceModel,
                         std::optional<std::int64_t> successType, bool discovery, double seconds);
void logTetheringFailure(const std::optional<std::string>& targetModel, const std::optional<std::string>& sourceModel,
                         const Error& error, std::int64_t errorType, bool discovery);

void logConnectBackStreams(const std::optional<std::string>& bundleID, std::int64_t bytesTransferred, double seconds);

// One entry in the daemon's log, with the lines between two that carry the title.
void logDebugClassInfo(const std::string& title, const std::vector<std::string>& lines);
