#pragma once

#include <map>

#include "messaging/parleyd/Request.h"

class ListenerRegistry;

// Runs a listener's call as the request of that name, if the arguments are of its kinds and the caller may make it.
// Lives on the main queue; owned by the daemon.
//
// No request needs a reply. A caller that asks for one gets it once the request has been served; else the failure
// "no such method, or the arguments do not fit", or for a refusal "the receiver will never answer".
class Dispatcher {
public:
    Dispatcher(IMDaemonProtocol& daemon, Chatterhub& hub, NimbaseEngine& nimbase, ListenerRegistry& listeners,
               std::vector<RequestRow> table);

    void serve(kondu::Call call, const IMMessageContext& context) const;

    const std::map<std::string_view, RequestRow>& rows() const { return rows_; }

private:
    IMDaemonProtocol& daemon_;
    Chatterhub& hub_;
    NimbaseEngine& nimbase_;
    ListenerRegistry& listeners_;
    std::map<std::string_view, RequestRow> rows_;
};
