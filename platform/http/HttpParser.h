#pragma once

#include <cstdint>

#include "platform/http/HttpMessage.h"

// Reads one HTTP/1.1 message, strictly: whatever two readers might frame differently is bad. It keeps no bytes; what
// it has not used must be given again, with more behind it.
class HttpParser {
public:
    static constexpr std::size_t headSizeMax = 16384, fieldsMax = 100, chunkLineMax = 256, trailersMax = 20;

    enum class Kind { request, response, responseToHead };
    struct Head {
        std::string method, target;  // of a request
        int status = 0;              // of a response
        HttpHeaders headers;
        bool lastOfConnection = false;
        bool operator==(const Head&) const = default;
    };

    explicit HttpParser(Kind kind) : kind_(kind) {}

    // Each takes what it uses off the input.
    void readHead(std::string_view& input);
    std::string_view readBody(std::string_view& input);  // the next piece; empty: done, bad or in need of more
    void endInput();                                     // completes a body that lasts until the connection ends

    bool hasHead() const { return hasHead_; }
    bool done() const { return state_ == State::done; }
    bool bad() const { return state_ == State::bad; }

    Head head;

private:
    enum class State { head, body, bodyUntilEnd, chunkSize, chunk, chunkEnd, trailer, done, bad };

    std::optional<std::string_view> takeUpTo(std::string_view ending, std::size_t sizeMax, std::string_view& input);
    State parseHead(std::string_view text);
    bool parseRequestLine(std::string_view line);
    bool parseStatusLine(std::string_view line);
    State framing();
    State parseChunkLine(std::string_view line);

    Kind kind_;
    State state_ = State::head;
    bool hasHead_ = false;
    std::uint64_t left_ = 0;  // of the body or the chunk
    std::size_t trailers_ = 0;
};
