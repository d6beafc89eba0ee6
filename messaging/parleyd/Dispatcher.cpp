#include "messaging/parleyd/Dispatcher.h"

#include <algorithm>

#include "messaging/parleyd/ListenerRegistry.h"
#include "platform/chatterbase/MessagingLog.h"
#include "platform/queues/Catching.h"

namespace {

// Clients know it, but nothing serves it.
constexpr std::string_view joinWithoutGroupID = "joinChatID:handleInfo:identifier:style:joinProperties:account:";

// What is stored comes back inside other values, and must still fit a frame then.
constexpr int argumentDepthMax = valueDepthMax / 2;

// Data and message items only: no other class, no object of the client's, no endpoint.
bool isPlainArgument(const Value& value, int depthLeft = argumentDepthMax) {
    const auto isPlain = [&](const Value& inner) { return depthLeft > 0 && isPlainArgument(inner, depthLeft - 1); };
    if (const Array* array = value.as<Array>()) return std::ranges::all_of(*array, isPlain);
    if (const Dictionary* dictionary = value.as<Dictionary>())
        return std::ranges::all_of(*dictionary, isPlain, &Entry::value);
    if (const Archived* archived = value.as<Archived>())
        return archived->className == messageItemClassName &&
               std::ranges::all_of(archived->fields, isPlain, &Entry::value);
    return !value.as<LiveObject>() && !value.as<Endpoint>();
}

template <class T>
bool isWholeNumber(const Value& value) {
    return (value.as<std::int64_t>() || value.as<std::uint64_t>()) && value.to<T>();
}

bool isOfKind(const Value& value, Kind kind) {
    const bool none = value.isNull();
    const Array* array = value.as<Array>();
    switch (kind) {
        case Kind::text: return none || value.as<std::string>();
        case Kind::texts: return none || (array && textsIn(value).size() == array->size());
        case Kind::array: return none || array;
        case Kind::dictionary: return none || value.as<Dictionary>();
        case Kind::data: return none || value.as<Bytes>();
        case Kind::date: return none || value.as<Date>();
        case Kind::number: return none || value.to<double>();
        case Kind::item: return none || value.as<Archived>();
        case Kind::any: return true;
        case Kind::flag: return value.as<bool>();
        case Kind::style: return isWholeNumber<std::uint8_t>(value);
        case Kind::unsigned32: return isWholeNumber<std::uint32_t>(value);
        case Kind::unsigned64: return isWholeNumber<std::uint64_t>(value);
        case Kind::signed32: return isWholeNumber<std::int32_t>(value);
        case Kind::signed64: return isWholeNumber<std::int64_t>(value);
    }
    return false;
}

bool fitsRow(const Array& arguments, const RequestRow& row) {
    return std::ranges::equal(arguments, row.kinds, [](const Value& value, Kind kind) {
        return isOfKind(value, kind) && isPlainArgument(value);
    });
}

}  // namespace

void Dispatcher::add(RequestRows rows) {
    for (RequestRow& row : rows) {
        const std::string_view name = row.name;
        if (std::ranges::count(name, ':') != std::ssize(row.kinds) || !rows_.emplace(name, std::move(row)).second)
            fatal("the row of " + std::string(name) + " is there twice, or has the wrong number of arguments");
    }
}

void Dispatcher::serve(kondu::Call call, const IMMessageContext& context) const {
    const kondu::Replier reply = std::exchange(call.reply, {});
    const auto found = rows_.find(call.method);
    if (found == rows_.end() || !fitsRow(call.arguments, found->second)) {
        if (call.method == joinWithoutGroupID)
            warning_log.warning("Dropping %{public}@, which has no handler", call.method);
        return reply.fail(kondu::makeError(kondu::Failure::badCall));
    }

    const RequestRow& row = found->second;
    Request request{daemon_, hub_, context, std::move(call)};
    if (const Listener* caller = listeners_.listenerForContext(context, row.needs.value_or(0))) {
        request.listenerID = caller->ID;
        request.bundleID = caller->bundleID;
        request.capabilities = caller->capabilities;
        request.pid = caller->remoteObject->pid;
    } else if (row.needs) {
        if (row.refused) row.refused(row, request);
        return;
    }

    const Result<void> served = catching([&] { row.handler(request); });
    if (served) return reply(std::move(request.results));
    warning_log.warning("Exception serving %{public}@: %@", row.name, served.error());
    simulateCrashReport(messaging_log, served.error());
}
