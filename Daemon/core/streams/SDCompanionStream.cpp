#include "Daemon/core/streams/SDCompanionStream.h"

#include "platform/values/Archive.h"

namespace {
constexpr std::size_t typeSize = 1, lengthSize = 4, headSize = typeSize + lengthSize;
}

void SDCompanionStream::start(std::shared_ptr<Queue> queue, Events events) {
    events_ = std::move(events);
    stream_->received = [this](std::string_view data) { return read(asBytes(data)); };
    stream_->ended = [this] { end({}); };
    stream_->closed = [this](const Error& error) { end(error); };
    stream_->start(std::move(queue));
}

bool SDCompanionStream::send(Type type, Dictionary fields) {
    const Bytes archived = archivedData(std::move(fields));
    Bytes frame{static_cast<std::uint8_t>(type)};
    appendBigEndian(frame, archived.size(), lengthSize);
    append(frame, archived);
    return stream_->write(std::move(frame));
}

void SDCompanionStream::close() {
    over_ = true;
    stream_->close();
}

std::size_t SDCompanionStream::read(ByteView data) {
    std::size_t taken = 0;
    while (taken < data.size() && !over_ && events_.mayRead()) {
        const ByteView rest = data.subspan(taken);
        const std::size_t size = rest.size() < headSize ? 0 : readBigEndian(rest.subspan(typeSize, lengthSize));
        if (size > archiveSizeMax) {
            end(posixError(posix::messageTooLong));
        } else if (rest.size() < headSize + size) {
            stream_->resume();
            break;
        } else if (Value fields = unarchivedValue(rest.subspan(headSize, size), {}).valueOr({});
                   fields.as<Dictionary>()) {
            taken += headSize + size;
            events_.frame(Type{rest[0]}, std::move(*fields.as<Dictionary>()));
        } else {
            end(posixError(posix::badMessage));
        }
    }
    return taken;
}

void SDCompanionStream::end(const Error& error) {
    if (!std::exchange(over_, true)) events_.ended(error);
}
