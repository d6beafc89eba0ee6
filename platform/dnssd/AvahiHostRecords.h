#pragma once

#include <functional>
#include <map>

#include "platform/dnssd/InterfaceAddresses.h"
#include "platform/values/Descriptor.h"

struct AvahiPoll;
struct AvahiSEntryGroup;
struct AvahiServer;
struct AvahiWatch;

// Announces the machine's addresses under the server's host name, and follows their changes. Avahi would do so by
// itself, but always with the reverse records. An address has only one of those, so two responders of one machine with
// different names would push each other out without end. Used with the responder's lock held; ends before the server.
class AvahiHostRecords {
public:
    AvahiHostRecords(AvahiServer& server, const AvahiPoll& poll, std::function<void()> nameIsTaken);
    AvahiHostRecords(const AvahiHostRecords&) = delete;
    ~AvahiHostRecords();

    Result<void> start();
    void hostNameChanged();

private:
    Result<void> update();
    AvahiSEntryGroup* announce(const InterfaceAddress& address);
    void withdrawAll();

    AvahiServer& server_;
    const AvahiPoll& poll_;
    const std::function<void()> nameIsTaken_;
    Descriptor changes_;
    AvahiWatch* watch_ = nullptr;
    std::map<InterfaceAddress, AvahiSEntryGroup*> groups_;
};
