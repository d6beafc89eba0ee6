/*
 * Cuts a frame into packets with a four-byte head each, and puts such packets together again in
 * strict order. The receiving side keeps one unfinished frame at a time and refuses a fragment
 * that skips, repeats or changes type, number or count.
 */
#include "vuvidir/nearby/Fragments.h"

namespace nearby {

std::vector<Bytes> cutIntoFragments(const Frame& frame, std::uint8_t number) {
    constexpr std::size_t room = bluetooth::packetSizeMax - fragmentHeadSize;
    CHECK(frame.payload.size() <= payloadSizeMax);
    // A payload of exactly room bytes gives 0, so one fragment; one byte more gives 1, so two. An
    // empty payload still crosses, as a bare head. The check above keeps this within 255, which
    // the one-byte fields need.
    const std::size_t last = frame.payload.empty() ? 0 : (frame.payload.size() - 1) / room;
    std::vector<Bytes> fragments;
    for (std::size_t index = 0; index <= last; ++index) {
        const ByteView rest = ByteView(frame.payload).subspan(index * room);
        Bytes fragment{frame.type, number, static_cast<std::uint8_t>(index), static_cast<std::uint8_t>(last)};
        append(fragment, rest.first(std::min(rest.size(), room)));
        fragments.push_back(std::move(fragment));
    }
    return fragments;
}

Result<std::optional<Frame>> Reassembly::take(ByteView fragment) {
    if (fragment.size() < fragmentHeadSize) return posixError(posix::protocolError, "a fragment is cut short");
    const std::uint8_t type = fragment[0], number = fragment[1], index = fragment[2], last = fragment[3];
    if (index != next_) return posixError(posix::protocolError, "a fragment has the wrong index");
    if (index == 0) {
        frame_ = {type, {}};
        number_ = number;
        last_ = last;
    } else if (type != frame_.type || number != number_ || last != last_) {
        return posixError(posix::protocolError, "a fragment does not fit its message");
    }
    append(frame_.payload, fragment.subspan(fragmentHeadSize));
    // The last index brings next_ back to 0, which marks the frame as complete and lets a new one
    // begin.
    next_ = index == last ? 0 : next_ + 1;
    return isUnfinished() ? std::nullopt : std::optional(std::exchange(frame_, {}));
}

}  // namespace nearby
