#pragma once

#include "platform/queues/Lifetime.h"
#include "platform/streams/Stream.h"

namespace ether {

inline constexpr std::size_t advertisementSizeMax = 255;

// On the wire: this byte, the size of the content in two bytes, the content. Unknown ones are passed over.
enum class Message : std::uint8_t {
    hello = 1,  // first of all; what tells the radio's device from others
    advertise,  // the advertisement
    stopAdvertising,
    scan,
    stopScanning,
    heard,  // from the neighbourhood: the signal strength in one signed byte, then the advertisement
};

// The connection between one radio and the neighbourhood. Lives on its queue; a handler may destroy it.
class Line {
public:
    using Received = std::function<void(Message, const Bytes& content)>;

    Line(std::unique_ptr<Stream> stream, std::shared_ptr<Queue> queue, Received received, Task lost);

    void send(Message message, ByteView content = {});

private:
    std::size_t read(ByteView input);

    const std::shared_ptr<Queue> queue_;
    const Received received_;
    const std::unique_ptr<Stream> stream_;
    Lifetime lifetime_;
};

}  // namespace ether
