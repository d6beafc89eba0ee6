#pragma once

#include <algorithm>

#include "platform/chatterbase/IMDaemonListenerProtocol.h"
#include "platform/kondu/Call.h"
#include "platform/values/RecordFields.h"

class IMLocalObject;

// Where a request came from. An empty one: from nobody.
struct IMMessageContext {
    std::weak_ptr<const IMLocalObject> localObject;
};

// The name of a listener message with so many arguments. Any other text does not compile.
template <std::size_t argumentCount>
struct ListenerMessage {
    consteval ListenerMessage(const char* text) : name(text) {
        if (std::ranges::count(IMDaemonListenerProtocol, name) != 1) throw "no such listener message";
        if (std::ranges::count(name, ':') != argumentCount) throw "one argument for each colon";
    }
    std::string_view name;
};

// Sends listener messages to those whom the daemon has chosen. An empty one sends nothing. Ask for one each time and
// do not keep it: listeners come and go.
class Broadcaster {
public:
    Broadcaster() = default;
    Broadcaster(std::shared_ptr<kondu::Target> target, IMMessageContext context)
        : context(std::move(context)), target_(std::move(target)) {}

    explicit operator bool() const { return target_ != nullptr; }

    // An argument may be whatever a field of a record may be (RecordFields.h). `Value()` is none.
    template <class... Arguments>
    void send(ListenerMessage<sizeof...(Arguments)> message, const Arguments&... arguments) const {
        if (target_) target_->receive({std::string(message.name), {recordFields::detail::toValue(arguments)...}});
    }

    IMMessageContext context;  // of the request that is being answered

private:
    std::shared_ptr<kondu::Target> target_;
};
