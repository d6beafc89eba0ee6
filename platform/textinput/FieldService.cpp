#include "platform/textinput/FieldService.h"

#include <algorithm>

#include "platform/log/Log.h"
#include "platform/queues/Device.h"
#include "platform/queues/Program.h"

namespace textinput {

namespace {

constexpr Log textinput_log{"textinput"};
constexpr std::size_t waitingSizeMax = 1 << 20, eventSize = 128;

using Phase = TextFieldState::Phase;

void refuse(kondu::Connection& connection) {
    connection.remote<FieldEvents>()->refuse();
    connection.invalidate();
}

}  // namespace

// Kept by its connection, until that ends.
class FieldService::Field final : public FieldRequests, public std::enable_shared_from_this<Field> {
public:
    void stateChanged(TextFieldState reportedState) override {
        if (!reportedState.text || !reportedState.isValid()) return refuse(*connection);
        state = std::move(reportedState);
        reported(shared_from_this());
    }

    std::shared_ptr<kondu::Connection> connection;
    std::function<void(const std::shared_ptr<Field>&)> reported;
    TextFieldState state;
};

FieldService::FieldService(std::shared_ptr<Queue> queue, std::string entitlement,
                           std::function<void(const TextFieldState&)> changed)
    : queue_(std::move(queue)),
      entitlement_(std::move(entitlement)),
      changed_(std::move(changed)),
      listener_(kondu::Listener::named(FieldRequests::service, queue_)),
      pauseTimer_(queue_, [this] { drain(); }) {
    listener_->accepted = lifetime_.guard([this](const auto& connection) { accept(connection); });
    listener_->resume();
}

FieldService::~FieldService() {
    for (const auto& field : fields_) field->connection->invalidate();
}

void FieldService::accept(const std::shared_ptr<kondu::Connection>& connection) {
    if (!connection->peer().hasEntitlement(entitlement_)) {
        textinput_log.error("### A text field lacks the entitlement '%{public}@'", entitlement_);
        return refuse(*connection);
    }
    const auto field = std::make_shared<Field>();
    field->connection = connection;
    field->reported = lifetime_.guard([this](const std::shared_ptr<Field>& each) { reported(each); });
    connection->exportObject<FieldRequests>(field);
    connection->invalidated = lifetime_.guard([this, field] { remove(field.get()); });
    connection->resume();
}

TextFieldState FieldService::state() const {
    if (fields_.empty()) return {};
    TextFieldState state = fields_.back()->state;
    state.phase = Phase::changed;
    state.focus = focus_;
    return state;
}

void FieldService::reported(const std::shared_ptr<Field>& field) {
    if (std::ranges::count(fields_, field) == 0) {
        const Field* before = fields_.empty() ? nullptr : fields_.back().get();
        fields_.push_back(field);
        moveFocus(before);
    } else if (field == fields_.back()) {
        changed_(state());
    }
}

void FieldService::remove(const Field* field) {
    const bool hadFocus = !fields_.empty() && fields_.back().get() == field;
    std::erase_if(fields_, [&](const auto& each) { return each.get() == field; });
    if (hadFocus) moveFocus(field);
}

void FieldService::moveFocus(const Field* from) {
    waiting_.clear();
    waitingSize_ = 0;
    pauseTimer_.cancel();
    const Uuid before = std::exchange(focus_, queue_->program.device.random.uuid());
    if (from) changed_({.phase = Phase::ended, .focus = before});
    if (fields_.empty()) return;
    TextFieldState begun = state();
    begun.phase = Phase::begun;
    changed_(begun);
}

bool FieldService::sendKey(std::uint32_t usagePage, std::uint32_t usage, bool down) {
    return send(0, [=, this](FieldEvents& field) { field.key({usagePage, usage, down, now()}); });
}

bool FieldService::sendUnicode(std::string text) {
    return send(text.size(), [text, this](FieldEvents& field) { field.unicode({text, now()}); });
}

bool FieldService::sendEdit(TextEdit edit) {
    return send(edit.text.size(), [edit](FieldEvents& field) { field.edit(edit); });
}

bool FieldService::pause(Duration time) {
    return send(0, [time, this](FieldEvents&) { pauseTimer_.arm(time); });
}

bool FieldService::send(std::size_t textSize, std::function<void(FieldEvents&)> deliver) {
    queue_->assertCurrent();
    if (fields_.empty()) return true;
    const std::size_t size = eventSize + textSize;
    if (waitingSize_ + size > waitingSizeMax) return false;
    waitingSize_ += size;
    waiting_.push_back({std::move(deliver), size});
    drain();
    return true;
}

void FieldService::drain() {
    for (; !waiting_.empty() && !pauseTimer_.armed(); waiting_.pop_front()) {
        waitingSize_ -= waiting_.front().size;
        waiting_.front().deliver(*fields_.back()->connection->remote<FieldEvents>());
    }
}

Duration FieldService::now() const { return queue_->engine.now().time_since_epoch(); }

}  // namespace textinput
