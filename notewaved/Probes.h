#pragma once

#include "platform/values/Value.h"

// The static trace probes of the provider "notewaved". A path or a description is made only while a tracer listens.
namespace probes {

void clientCreated(int pid);
void clientInvalidated(int pid);
void clientSuspended(int pid);
void clientUnsuspended(int pid);
void notificationReceived(int pid, const Dictionary& message);
void notificationSentToAllClients(int pid, std::size_t clients, const Dictionary& message);
void notificationSent(int pid, const Dictionary& message);
void notificationHeld(int pid, const Dictionary& message);
void notificationCoalesced(int pid, const Dictionary& message);
void notificationDropped(int pid, const Dictionary& message);
void queueFlushed(int pid);

}  // namespace probes

std::string describeClientMessage(const Dictionary& message);
