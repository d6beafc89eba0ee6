#pragma once

#include <functional>

#include "messaging/parleyd/RequestArguments.h"
#include "platform/chatterbase/IMDaemonProtocol.h"
#include "platform/chatterbase/Names.h"

class Chatterhub;
class NimbaseEngine;

// A request that has passed the dispatcher: its caller may make it, and its arguments are of the table's kinds.
struct Request {
    IMDaemonProtocol& daemon;
    Chatterhub& hub;
    NimbaseEngine& nimbase;
    IMMessageContext context;
    kondu::Call call;  // without its reply

    // The caller.
    std::string listenerID, bundleID;
    Capabilities capabilities = 0;
    int pid = 0;

    Array results;  // for a caller that waits for a reply

    Broadcaster caller() const { return daemon.broadcasterWithID(listenerID, context); }
    Broadcaster chatListeners() const { return daemon.broadcasterForChatListenersWithMessageContext(context); }
};

// Serves a request, on the main queue. It is made of any function that takes the request and, unless it looks for them
// in the call, its arguments. Null arrives as an empty value, or as an empty optional.
//
//   void updateDisplayName(Request& request, const std::string& guid, const std::string& name);
struct RequestHandler {
    using Refused = void (*)(const Request& request, Capabilities needs);

    template <class... Parameters>
    RequestHandler(std::function<void(Request&, Parameters...)> function, Refused refused = nullptr)
        : serve([function](Request& request) {
              [&]<std::size_t... place>(std::index_sequence<place...>) {
                  function(request,
                           requestArguments::decode<std::decay_t<Parameters>>(request.call.arguments[place])...);
              }
              (std::index_sequence_for<Parameters...>());
          }),
          refused(refused),
          letters{requestArguments::letterOf<std::decay_t<Parameters>>()...} {}

    template <class... Parameters>
    RequestHandler(void (*function)(Request&, Parameters...), Refused refused = nullptr)
        : RequestHandler(std::function<void(Request&, Parameters...)>(function), refused) {}

    // A member of an object that outlives the handler.
    template <class Owner, class... Parameters>
    RequestHandler(Owner& owner, void (Owner::*function)(Request&, Parameters...))
        : RequestHandler(std::function<void(Request&, Parameters...)>(std::bind_front(function, &owner))) {}

    std::function<void(Request&)> serve;
    Refused refused;      // optional: logs a refusal further
    std::string letters;  // of the arguments that the function takes
};

// One request of IMRemoteDaemonProtocol.
struct RequestRow {
    std::string_view name;
    std::string_view letters;  // what each argument may be
    Capabilities needs;        // the caller must hold one of these bits, if there are any
    RequestHandler handler;
};
