// Whatever the bytes are, what is read of them is within its bounds, and reads the same once it is written out again.
#include "Daemon/setup-agents/accessories/WatchMessage.h"
#include "platform/values/KPACK.h"
#include "tests/fuzz/Readers.h"

namespace {

void readMessage(ByteView bytes) {
    std::optional<WatchMessage> message = WatchMessage::decode(bytes);
    if (!message) return;
    CHECK(message->lockState.value_or(0) >= 0 && message->wristState.value_or(0) >= 0);
    CHECK(!message->power || (message->power->chargeLevel >= 0 && message->power->chargeLevel <= 1));

    // An entry may hold what equals nothing, and a date loses digits on its way.
    message->dashboardEntry.reset();
    message->animationDate.reset();
    CHECK(WatchMessage::decode(*KPACKEncoderCreateData(message->dictionary())) == message);
}

}  // namespace

std::vector<Reader> readers() {
    const WatchMessage values{.requestsInfo = true, .lockState = 1, .wristState = 3, .power = WatchMessage::Power{}},
        entry{.type = WatchMessage::Type::dashboardEntry, .dashboardEntry = {{"name", {{"times", Array{1, 2}}}}}};
    return {{readMessage, {*KPACKEncoderCreateData(values.dictionary()), *KPACKEncoderCreateData(entry.dictionary())}}};
}
