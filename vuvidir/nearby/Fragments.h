#pragma once

#include "platform/bluetooth/Link.h"
#include "platform/values/Result.h"

// A frame crosses a link in fragments of one packet each. A fragment begins with four bytes: the frame's type, the
// message number, its own index, and the count of fragments less one.
namespace nearby {

namespace frameType {
inline constexpr std::uint8_t autoUnlock = 7, toService = 8, fromService = 9;
}

inline constexpr std::size_t fragmentHeadSize = 4, fragmentsMax = 256;
inline constexpr std::size_t payloadSizeMax = fragmentsMax * (bluetooth::packetSizeMax - fragmentHeadSize);

struct Frame {
    std::uint8_t type = 0;
    Bytes payload;

    bool operator==(const Frame&) const = default;
};

std::vector<Bytes> cutIntoFragments(const Frame& frame, std::uint8_t number);  // of at most payloadSizeMax

// Puts the frames of one direction together again. Safe for a stranger's bytes.
class Reassembly {
public:
    Result<std::optional<Frame>> take(ByteView fragment);  // after an error the link is of no more use
    bool isUnfinished() const { return next_ > 0; }

private:
    Frame frame_;
    std::uint8_t number_ = 0, last_ = 0;
    unsigned next_ = 0;
};

}  // namespace nearby
