#include "platform/streams/http/Deadline.h"

#include "platform/queues/Engine.h"

void Deadline::set(Instant when, std::shared_ptr<void> owner) {
    when_ = when;
    if (look_ != 0 && nextLook_ <= when) return;
    clear();
    nextLook_ = when;
    look_ = queue_->after(when - queue_->engine.now(), [this, owner = std::move(owner)] {
        look_ = 0;
        when_ <= queue_->engine.now() ? expired_() : set(when_, owner);
    });
}

void Deadline::clear() {
    if (look_ != 0) queue_->cancel(std::exchange(look_, 0));
}
