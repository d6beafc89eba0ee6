#pragma once

#include "Daemon/nearby/KnownDevices.h"
#include "vuvidir/nearby/Connections.h"

// The agent as a client of its connections, for unlocking, and what the daemon hears of them: the notifications of
// LinkNotifications.h. Lives on the agent's queue.
class UnlockLinks {
public:
    UnlockLinks(nearby::Connections& connections, KnownDevices& knownDevices, const void* poster);
    ~UnlockLinks();

    void start(const Uuid& peer, bool encrypted);
    void stop(const Uuid& peer);
    void send(Bytes data, const Uuid& peer, nearby::Connections::Completion completion);

private:
    Value deviceOf(const nearby::LinkInfo& link) const;
    void post(std::string_view name, Dictionary userInfo) const;

    nearby::Connections& connections_;
    KnownDevices& knownDevices_;
    const void* const poster_;
    Subscription linkChanges_;
};
