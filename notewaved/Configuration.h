#pragma once

#include "platform/notices/NoteProtocol.h"
#include "platform/queues/Queue.h"

class NWDServer;

// The daemon's one record, handed to the server and to every client. It outlives them.
struct notewaved_configuration {
    static constexpr std::uint64_t privilegedFlag = 1;
    static constexpr std::uint64_t listenerFlag = 2, otherListenerFlag = 4;  // either asks for a listener

    static constexpr std::string_view privilegedServiceName = note::serviceName;
    static constexpr std::string_view unprivilegedServiceName = "com.velmar.notewaved.user";
    static constexpr std::string_view reservedServiceName = "com.velmar.notewaved.reserved";  // never served

    std::uint64_t flags = 0;
    std::shared_ptr<NWDServer> server;
    std::optional<Endpoint> privilegedEndpoint, unprivilegedEndpoint;  // empty while a name is served
    // Everything of the daemon runs as part of this queue. The delivery rules rely on that, and so does the
    // acknowledgement: it leaves before its message is handled, and nothing can come between the two.
    std::shared_ptr<Queue> targetQueue;
    bool exiting = false;
};
