#include "platform/power/PowerSourcePublisher.h"

#include "platform/log/Log.h"

namespace {
constexpr Log powerSourceLog{"power"};
}

PowerSourcePublisher::PowerSourcePublisher(std::shared_ptr<Queue> queue)
    : hold_(heldKind::powerSource, std::move(queue), [this] {
          if (published_) publish(SFPowerSource(*published_));
      }) {}

int PowerSourcePublisher::publish(const SFPowerSource& source) {
    const Error error = hold_.hold(recordFields::encode(source)).error();
    if (error) {
        powerSourceLog.error("A power source cannot be published: %{public}@", error);
        return error.domain == osStatusDomain ? static_cast<int>(error.code) : kPowerSourceNotPublished;
    }
    published_ = source;
    return 0;
}
