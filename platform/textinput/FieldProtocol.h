#pragma once

#include "platform/kondu/Interface.h"
#include "platform/queues/Time.h"
#include "platform/textinput/RemoteTextInputSystemDataPayload.h"

namespace textinput {

inline constexpr std::uint32_t usagePageKeyboard = 0x07;
inline constexpr std::uint32_t usageReturn = 40, usageBackspace = 42, usageClear = 156;

struct KeyEvent {
    std::uint32_t usagePage = 0, usage = 0;
    bool down = false;
    Duration timestamp{};  // on the device's clock

    static void fields(auto& event, auto field) {
        field("usagePage", event.usagePage);
        field("usage", event.usage);
        field("down", event.down);
        field("timestamp", event.timestamp);
    }
};

struct UnicodeEvent {
    std::string text;
    Duration timestamp{};

    static void fields(auto& event, auto field) {
        field("text", event.text);
        field("timestamp", event.timestamp);
    }
};

// A connection is one field, which wants the focus from its first state until the connection ends.
struct FieldRequests {
    static constexpr const char* service = "com.velmar.sharing.textinput";

    virtual ~FieldRequests() = default;
    virtual void stateChanged(TextFieldState state) = 0;  // phase and focus are the service's to give
};

// What the connection exports.
struct FieldEvents {
    virtual ~FieldEvents() = default;
    virtual void key(KeyEvent event) = 0;
    virtual void unicode(UnicodeEvent event) = 0;
    virtual void edit(TextEdit edit) = 0;
    virtual void refuse() = 0;  // last: to connect again is of no use
};

}  // namespace textinput

template <>
const kondu::Interface& kondu::interfaceOf<textinput::FieldRequests>();
template <>
const kondu::Interface& kondu::interfaceOf<textinput::FieldEvents>();
