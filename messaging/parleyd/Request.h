#pragma once

#include <functional>

#include "platform/chatterbase/IMDaemonProtocol.h"
#include "platform/chatterbase/Names.h"

class Chatterhub;

// A request that has passed the dispatcher: its caller may make it, and its arguments are of the row's kinds.
struct Request {
    IMDaemonProtocol& daemon;
    Chatterhub& hub;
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

// What an argument may be, with its letter in docs/inside/messaging-client.md. All but the last five may be null too.
enum class Kind : char {
    text = 's',  // also an account's identifier, a path or a URL
    texts = 'S',
    array = 'a',
    dictionary = 'd',
    data = 'x',
    date = 't',
    number = 'n',
    item = 'm',
    any = 'v',
    flag = 'b',
    style = 'c',
    unsigned32 = 'u',
    unsigned64 = 'U',
    signed32 = 'i',
    signed64 = 'I',
};

// The bits of which the caller must hold one.
using Needs = std::optional<Capabilities>;
inline constexpr Needs anyListener = 0;
inline constexpr Needs unchecked = std::nullopt;

// One request of IMRemoteDaemonProtocol. The dispatcher checks the caller and the arguments, and runs the handler on
// the main queue.
struct RequestRow {
    std::string_view name;
    std::vector<Kind> kinds;  // one for each colon
    Needs needs;
    std::function<void(Request&)> handler;
    void (*refused)(const RequestRow&, const Request&) = nullptr;  // to log a refusal further

    RequestRow ifRefused(void (*log)(const RequestRow&, const Request&)) && {
        refused = log;
        return std::move(*this);
    }
};
using RequestRows = std::vector<RequestRow>;

namespace requestArgument {

template <class T>
constexpr Kind kindOf() {
    if constexpr (recordFields::detail::isOptional<T>)
        return kindOf<typename T::value_type>();
    else if constexpr (std::is_enum_v<T>)
        return kindOf<std::underlying_type_t<T>>();
    else if constexpr (std::same_as<T, std::string>)
        return Kind::text;
    else if constexpr (std::same_as<T, std::vector<std::string>>)
        return Kind::texts;
    else if constexpr (std::same_as<T, Bytes>)
        return Kind::data;
    else if constexpr (std::same_as<T, Array> || recordFields::detail::isList<T>)
        return Kind::array;
    else if constexpr (std::same_as<T, Dictionary>)
        return Kind::dictionary;
    else if constexpr (std::same_as<T, Date>)
        return Kind::date;
    else if constexpr (std::same_as<T, double>)
        return Kind::number;
    else if constexpr (Archivable<T>)
        return Kind::item;
    else if constexpr (std::same_as<T, bool>)
        return Kind::flag;
    else if constexpr (std::same_as<T, std::uint8_t>)
        return Kind::style;
    else if constexpr (std::same_as<T, std::uint32_t>)
        return Kind::unsigned32;
    else if constexpr (std::same_as<T, std::uint64_t>)
        return Kind::unsigned64;
    else if constexpr (std::same_as<T, std::int32_t>)
        return Kind::signed32;
    else if constexpr (std::same_as<T, std::int64_t>)
        return Kind::signed64;
    else {
        static_assert(std::same_as<T, Value>);
        return Kind::any;
    }
}

template <class T>
T decode(const Value& value) {
    return recordFields::detail::fromValue<T>(value).value_or(T{});
}

template <class... Parameters>
RequestRow row(std::string_view name, Needs needs, auto handler) {
    return {name, {kindOf<Parameters>()...}, needs, [handler](Request& request) {
                [&]<std::size_t... index>(std::index_sequence<index...>) {
                    handler(request, decode<Parameters>(request.call.arguments[index])...);
                }
                (std::index_sequence_for<Parameters...>());
            }};
}

}  // namespace requestArgument

// A row whose kinds are those of the handler's parameters. Null arrives as an empty value, or as an empty optional:
//
//   void rename(Request& request, const std::string& guid, const std::string& name);
//   requestRow("chat:updateDisplayName:", kCHBListenerCapChats, rename)
//   requestRow("preWarm", unchecked, +[](Request&) { ... })
template <class... Parameters>
RequestRow requestRow(std::string_view name, Needs needs, void (*handler)(Request&, Parameters...)) {
    return requestArgument::row<std::decay_t<Parameters>...>(name, needs, handler);
}

// The same for a handler that is a member of an object which outlives the row.
template <class Owner, class... Parameters>
RequestRow requestRow(std::string_view name, Needs needs, Owner* owner,
                      void (Owner::*handler)(Request&, Parameters...)) {
    return requestArgument::row<std::decay_t<Parameters>...>(name, needs, std::bind_front(handler, owner));
}
