/*
 * Lets a service notice that a caller reads too slowly, and has the line report once when it has
 * been read.
 */
#include "etherd/Service.h"

namespace etherd {

Caller::Caller(std::uint64_t number, DeviceID device, ether::FrameStream& line, ServiceID service,
               std::uint32_t channel, Task caughtUp)
    : number(number),
      device(std::move(device)),
      line_(line),
      service_(service),
      channel_(channel),
      caughtUp_(std::move(caughtUp)) {}

bool Caller::isBehind() {
    if (line_.unread() < unreadWhenBehind) return false;
    if (!std::exchange(awaitsReading_, true))
        line_.whenRead(lifetime_.guard([this] {
            // Cleared first, so that caughtUp_ may find the caller behind again and wait anew.
            awaitsReading_ = false;
            caughtUp_();
        }));
    return true;
}

}  // namespace etherd
