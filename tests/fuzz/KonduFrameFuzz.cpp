// What a program reads from any client: the values of a frame are of its kind, and can be sent again.
#include "platform/kondu/Frame.h"
#include "platform/values/Check.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    if (size == 0 || kondu::frameSize({data, size}) != size) return 0;
    const std::optional<kondu::Frame> frame = kondu::decodeFrame({data, size}, nullptr);
    if (!frame || frame->head.kind != kondu::FrameKind::reply) return 0;
    const std::optional<Bytes> encoded = kondu::encodeFrame(frame->head, {.values = frame->values}, nullptr);
    CHECK(encoded && kondu::decodeFrame(*encoded, nullptr));
    return 0;
}
