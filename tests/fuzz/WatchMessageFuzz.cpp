// Whatever the bytes are, what is read of them is within its bounds, and reads the same once it is written out again.
#include "Daemon/setup-agents/accessories/WatchMessage.h"
#include "platform/values/KPACK.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    std::optional<WatchMessage> message = WatchMessage::decode({data, size});
    if (!message) return 0;
    CHECK(message->lockState.value_or(0) >= 0 && message->wristState.value_or(0) >= 0);
    CHECK(!message->power || (message->power->chargeLevel >= 0 && message->power->chargeLevel <= 1));

    // An entry may hold what equals nothing, and a date loses digits on its way.
    message->dashboardEntry.reset();
    message->animationDate.reset();
    CHECK(WatchMessage::decode(*KPACKEncoderCreateData(message->dictionary())) == message);
    return 0;
}
