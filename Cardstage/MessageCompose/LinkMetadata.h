#pragma once

#include <functional>

#include "platform/values/Result.h"

// What a message shows of a link. It is read from the address alone: nothing goes to the network.
struct LinkMetadata {
    std::string url, host;
};

// Answers later, on the main queue. Only a web address with a host has any.
void startFetchingMetadataForURL(std::string url, std::function<void(const Result<LinkMetadata>&)> completion);
