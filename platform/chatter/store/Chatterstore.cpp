/*
 * Builds the store at the device's own path or a given one; attachments follow the device either
 * way.
 */
#include "platform/chatter/store/Chatterstore.h"

#include "platform/queues/Device.h"

Chatterstore::Chatterstore(const Device& device) : file(device), attachments(file, device) {}

Chatterstore::Chatterstore(const Device& device, Path path) : file(std::move(path)), attachments(file, device) {}
