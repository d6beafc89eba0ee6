// What strangers put on the air and on links. The first byte chooses an advertisement, fragments of 20 bytes or a
// message.
#include <algorithm>

#include "vuvidir/nearby/AdvertisementFields.h"
#include "vuvidir/nearby/Fragments.h"
#include "vuvidir/nearby/Message.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    if (size == 0) return 0;
    ByteView rest(data + 1, size - 1);
    if (data[0] % 3 == 0) {
        const Dictionary fields = adField::decode(rest);
        if (const Result<Bytes> encoded = adField::encode(fields)) CHECK(adField::decode(*encoded) == fields);
        static_cast<void>(adField::show(fields));
    } else if (data[0] % 3 == 1) {
        nearby::Reassembly frames;
        while (!rest.empty()) {
            const Result<std::optional<nearby::Frame>> frame =
                frames.take(rest.first(std::min<std::size_t>(20, rest.size())));
            if (!frame) break;
            if (*frame) CHECK((*frame)->payload.size() <= nearby::payloadSizeMax);
            rest = rest.subspan(std::min<std::size_t>(20, rest.size()));
        }
    } else if (const Result<nearby::Message> message = nearby::Message::read(rest)) {
        if (const Result<Bytes> written = message->write())
            CHECK(*nearby::Message::read(*written)->write() == *written);
    }
    return 0;
}
