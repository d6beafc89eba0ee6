#pragma once

#include <deque>

#include "platform/kondu/Listener.h"
#include "platform/queues/Timer.h"
#include "platform/textinput/FieldProtocol.h"

namespace textinput {

// Knows which text field of the device has the focus, the newest of those that are connected, and carries keys and
// edits to it. Lives on its queue; `changed` runs there, never inside one of its functions.
class FieldService {
public:
    FieldService(std::shared_ptr<Queue> queue, std::string entitlement,
                 std::function<void(const TextFieldState&)> changed);
    ~FieldService();

    TextFieldState state() const;  // has the phase `ended` while no field has the focus

    // These keep one order. What waits is for the field that had the focus when it was sent, and goes with that focus.
    // False: too much waits.
    bool sendKey(std::uint32_t usagePage, std::uint32_t usage, bool down);
    bool sendUnicode(std::string text);
    bool sendEdit(TextEdit edit);
    bool pause(Duration time);  // holds up what follows, and nothing else on the queue

private:
    class Field;
    struct Waiting {
        std::function<void(FieldEvents&)> deliver;
        std::size_t size = 0;
    };

    void accept(const std::shared_ptr<kondu::Connection>& connection);
    void reported(const std::shared_ptr<Field>& field);
    void remove(const Field* field);
    void moveFocus(const Field* from);
    bool send(std::size_t textSize, std::function<void(FieldEvents&)> deliver);
    void drain();
    Duration now() const;

    const std::shared_ptr<Queue> queue_;
    const std::string entitlement_;
    const std::function<void(const TextFieldState&)> changed_;
    const std::shared_ptr<kondu::Listener> listener_;
    std::vector<std::shared_ptr<Field>> fields_;  // the last has the focus
    Uuid focus_;
    std::deque<Waiting> waiting_;
    std::size_t waitingSize_ = 0;
    Timer pauseTimer_;
    Lifetime lifetime_;
};

}  // namespace textinput
