#include "messaging/parleyd/Dispatcher.h"

#include <algorithm>

#include "messaging/parleyd/ListenerRegistry.h"
#include "platform/chatterbase/MessagingLog.h"
#include "platform/queues/Catching.h"

namespace {

// Clients know it, but nothing serves it.
constexpr std::string_view joinWithoutGroupID = "joinChatID:handleInfo:identifier:style:joinProperties:account:";

bool isConsistent(const RequestRow& row) {
    return std::ranges::count(row.name, ':') == std::ssize(row.letters) &&
           (row.handler.letters.empty() || row.handler.letters == row.letters);
}

}  // namespace

Dispatcher::Dispatcher(IMDaemonProtocol& daemon, Chatterhub& hub, NimbaseEngine& nimbase, ListenerRegistry& listeners,
                       std::vector<RequestRow> table)
    : daemon_(daemon), hub_(hub), nimbase_(nimbase), listeners_(listeners) {
    for (RequestRow& row : table) {
        const std::string_view name = row.name;
        if (!isConsistent(row) || !rows_.emplace(name, std::move(row)).second)
            fatal("the row of " + std::string(name) +
                  " is there twice, or its letters do not fit its name or its handler");
    }
}

void Dispatcher::serve(kondu::Call call, const IMMessageContext& context) const {
    const kondu::Replier reply = std::exchange(call.reply, {});
    const auto found = rows_.find(call.method);
    if (found == rows_.end() || !requestArguments::fit(call.arguments, found->second.letters)) {
        if (call.method == joinWithoutGroupID)
            warning_log.warning("Dropping %{public}@, which has no handler", call.method);
        return reply.fail(kondu::makeError(kondu::Failure::badCall));
    }

    const RequestRow& row = found->second;
    Request request{daemon_, hub_, nimbase_, context, std::move(call)};
    const Listener* caller = listeners_.listenerForContext(context, row.needs);
    if (!caller) {
        if (row.handler.refused) row.handler.refused(request, row.needs);
        return;
    }
    request.listenerID = caller->ID;
    request.bundleID = caller->bundleID;
    request.capabilities = caller->capabilities;
    request.pid = caller->remoteObject->pid;

    const Result<void> served = catching([&] { row.handler.serve(request); });
    if (served) return reply(std::move(request.results));
    warning_log.warning("Exception serving %{public}@: %@", row.name, served.error());
    simulateCrashReport(messaging_log, served.error());
}
