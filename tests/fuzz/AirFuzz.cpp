// What strangers put on the air and on links.
#include <algorithm>

#include "platform/bluetooth/PeripheralPackets.h"
#include "tests/fuzz/Readers.h"
#include "vuvidir/nearby/AdvertisementFields.h"
#include "vuvidir/nearby/Fragments.h"
#include "vuvidir/nearby/Message.h"

namespace {

void readAdvertisement(ByteView bytes) {
    const Dictionary fields = adField::decode(bytes);
    // Not all decoded fields need to fit into an advertisement, so a failed encoding is accepted.
    // What does encode must decode to the same fields.
    if (const Result<Bytes> encoded = adField::encode(fields)) CHECK(adField::decode(*encoded) == fields);
    static_cast<void>(adField::show(fields));
}

void readFragments(ByteView bytes) {
    constexpr std::size_t fragmentSize = 20;
    nearby::Reassembly frames;
    // Cuts the input into pieces of 20 bytes, the last one shorter: 45 bytes arrive as 20, 20 and
    // 5. The minimum keeps first and subspan within what is left.
    for (ByteView rest = bytes; !rest.empty(); rest = rest.subspan(std::min(fragmentSize, rest.size()))) {
        const Result<std::optional<nearby::Frame>> frame = frames.take(rest.first(std::min(fragmentSize, rest.size())));
        if (!frame) break;
        // A take can succeed without giving a frame, hence the second test before the payload is
        // measured.
        if (*frame) CHECK((*frame)->payload.size() <= nearby::payloadSizeMax);
    }
}

void readMessage(ByteView bytes) {
    const Result<nearby::Message> message = nearby::Message::read(bytes);
    if (!message) return;
    // Compares the two written forms and not the input, because the input may spell the same
    // message differently. Writing must reach a fixed point after one round.
    if (const Result<Bytes> written = message->write()) CHECK(*nearby::Message::read(*written)->write() == *written);
}

void readPeripheralPacket(ByteView bytes) {
    const auto packet = bluetooth::PeripheralPacket::decode(bytes);
    static_cast<void>(bluetooth::PeripheralPacket::decode(packet.encode()));
}

}  // namespace

std::vector<Reader> readers() {
    return {{readAdvertisement, {toBytes("\1\4Buds\2\1\7")}},
            {readFragments, {*fromHex("08000001")}},
            {readPeripheralPacket,
             {bluetooth::PeripheralPacket{.step = bluetooth::PeripheralPacket::Step::paired, .name = "a"}.encode()}},
            {readMessage,
             {*nearby::Message{.kind = nearby::Message::Kind::event, .object = {{"a", 1}}, .body = {1}}.write()}}};
}
