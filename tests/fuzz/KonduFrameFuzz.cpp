// What a program reads from any client: the values of a frame are of its kind, and can be sent again.
#include "platform/kondu/Frame.h"
#include "platform/kondu/Limits.h"
#include "platform/values/Check.h"
#include "tests/fuzz/Readers.h"

namespace {

void readFrame(ByteView bytes) {
    if (bytes.empty() || kondu::frameSize(bytes) != bytes.size()) return;
    const std::optional<kondu::Frame> frame = kondu::decodeFrame(bytes, nullptr);
    if (!frame || frame->head.kind != kondu::FrameKind::reply) return;
    const std::optional<Bytes> encoded = kondu::encodeFrame(frame->head, {.values = frame->values}, nullptr);
    CHECK(encoded && kondu::decodeFrame(*encoded, nullptr));
}

}  // namespace

std::vector<Reader> readers() {
    const Value values[] = {"a", Array{1, true, 0.5, Date{1}, Uuid{}, Endpoint{1, 2}, Bytes{1}},
                            Archived{"A", {{"a", Value()}}}};
    const auto reply = [](std::span<const Value> values) {
        return *kondu::encodeFrame({kondu::FrameKind::reply, 0, 1}, {.values = values}, nullptr);
    };
    return {{readFrame, {reply(values), reply(Array(kondu::valuesPerFrameMax))}}};
}
