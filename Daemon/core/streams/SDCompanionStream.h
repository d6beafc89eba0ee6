#pragma once

#include "platform/streams/Stream.h"

// The frames of one connection between two daemons: a type byte, a 4-byte length and an archived dictionary. Lives on
// the queue given to start(); owned by its handler.
class SDCompanionStream {
public:
    enum class Type : std::uint8_t { request = 1, accept, data, close };
    static constexpr std::size_t archiveSizeMax = 1 << 20;

    struct Events {
        std::function<bool()> mayRead;  // asked before each frame is looked at; after a no, call resume()
        std::function<void(Type, Dictionary)> frame;
        std::function<void(Error)> ended;  // nothing more comes; no error where the peer has finished
    };

    explicit SDCompanionStream(std::unique_ptr<Stream> stream) : stream_(std::move(stream)) {}

    void start(std::shared_ptr<Queue> queue, Events events);
    bool send(Type type, Dictionary fields = {});
    void whenSent(Task left) { stream_->barrier(std::move(left)); }
    void resume() { stream_->resume(); }
    void finish() { stream_->finish(); }
    void close();  // at once; no event follows

private:
    std::size_t read(ByteView data);
    void end(const Error& error);

    Events events_;
    bool over_ = false;
    const std::unique_ptr<Stream> stream_;
};
