/*
 * Frames one HTTP/1.1 message out of bytes that may come in portions. state_ says what must come
 * next: readHead() waits for the whole head, framing() then chooses how the body is delimited, and
 * readBody() hands the body out piece by piece until the state is done. A broken rule leads to
 * State::bad, which nothing leaves. Call readHead() before readBody() with the same view, as both
 * cut off what they have used.
 */
#include "platform/http/HttpParser.h"

#include <utility>

#include "platform/values/Text.h"

namespace {

constexpr std::string_view headEnd = "\r\n\r\n";
constexpr int statusMax = 599;
constexpr std::size_t statusDigits = 3;

// Takes the text up to the separator, and the separator too; without one, all.
std::string_view takePiece(std::string_view& text, std::string_view separator) {
    // Without the separator find() gives npos and the piece is the whole text; the min() then
    // keeps the removal within it.
    const std::string_view piece = text.substr(0, text.find(separator));
    text.remove_prefix(std::min(text.size(), piece.size() + separator.size()));
    return piece;
}

bool parseSize(std::string_view digits, int base, std::uint64_t& size) {
    // For an unsigned number from_chars takes neither sign, blank nor "0x", and reports overflow.
    // Checking the end refuses digits with something behind them, such as "1z".
    const auto [end, problem] = std::from_chars(digits.data(), digits.data() + digits.size(), size, base);
    return problem == std::errc{} && end == digits.data() + digits.size();
}

}  // namespace

void HttpParser::readHead(std::string_view& input) {
    if (state_ != State::head) return;
    // The text comes without its empty line, so the last field has no line end of its own.
    const auto text = takeUpTo(headEnd, headSizeMax, input);
    if (!text) return;
    state_ = parseHead(*text);
    hasHead_ = !bad();
}

std::string_view HttpParser::readBody(std::string_view& input) {
    // Lines that only frame the body are used up here without returning, so that an empty piece
    // means done, bad or in need of more.
    while (state_ == State::chunkSize || state_ == State::chunkEnd || state_ == State::trailer) {
        const auto line = takeUpTo(httpLineEnd, chunkLineMax, input);
        if (!line) return {};
        state_ = parseChunkLine(*line);
    }
    if (state_ == State::bodyUntilEnd) return std::exchange(input, {});
    if (state_ != State::body && state_ != State::chunk) return {};
    // The minimum is taken in 64 bits, so a huge Content-Length is not cut down to the width of
    // size_t first.
    const std::string_view piece = input.substr(0, std::min<std::uint64_t>(left_, input.size()));
    input.remove_prefix(piece.size());
    left_ -= piece.size();
    if (left_ == 0) state_ = state_ == State::body ? State::done : State::chunkEnd;
    return piece;
}

void HttpParser::endInput() {
    // In other states the end of input comes too early, and done() stays false.
    if (state_ == State::bodyUntilEnd) state_ = State::done;
}

std::optional<std::string_view> HttpParser::takeUpTo(std::string_view ending, std::size_t sizeMax,
                                                     std::string_view& input) {
    // The ending must lie wholly within the first sizeMax bytes, so the verdict does not depend on
    // how the input was cut up. A chunk line can thus have 254 characters before its line end.
    if (input.substr(0, sizeMax).find(ending) != std::string_view::npos) return takePiece(input, ending);
    if (input.size() >= sizeMax) state_ = State::bad;
    return {};
}

HttpParser::State HttpParser::parseHead(std::string_view text) {
    const std::string_view firstLine = takePiece(text, httpLineEnd);
    if (!(kind_ == Kind::request ? parseRequestLine(firstLine) : parseStatusLine(firstLine))) return State::bad;
    while (!text.empty()) {
        const std::string_view line = takePiece(text, httpLineEnd);
        const std::size_t colon = line.find(':');
        // The token check also refuses a blank before the colon and a folded line, which starts
        // with one. The count is checked before adding, so field 101 is bad.
        if (colon == std::string_view::npos || !isHttpToken(line.substr(0, colon)) || !isHttpText(line) ||
            head.headers.fields().size() == fieldsMax)
            return State::bad;
        head.headers.add(std::string(line.substr(0, colon)), std::string(trimmed(line.substr(colon + 1))));
    }
    head.lastOfConnection |= head.headers.asksToClose();
    return framing();
}

bool HttpParser::parseRequestLine(std::string_view line) {
    head.method = takePiece(line, " ");
    head.target = takePiece(line, " ");
    // What is left must be the version exactly: two blanks after the method give an empty target,
    // and a blank inside the target leaves too much here.
    return isHttpToken(head.method) && isHttpTarget(head.target) && line == "HTTP/1.1";
}

bool HttpParser::parseStatusLine(std::string_view line) {
    const std::string_view version = takePiece(line, " "), digits = takePiece(line, " ");
    head.status = parseNumber<int>(digits).value_or(0);
    head.lastOfConnection = version == "HTTP/1.0";
    // Both the length and the range are needed: "0200" has four digits, while "-20" has three
    // characters but lies below 100.
    return (version == "HTTP/1.1" || version == "HTTP/1.0") && digits.size() == statusDigits &&
           head.status >= httpStatus::proceed && head.status <= statusMax && isHttpText(line);
}

HttpParser::State HttpParser::framing() {
    bool sized = false, chunked = false;
    for (const auto& [name, value] : head.headers.fields()) {
        // The exchange() notices a second field of the name, which is refused even if it says the
        // same.
        if (equalIgnoringCase(name, "Content-Length") && (std::exchange(sized, true) || !parseSize(value, 10, left_)))
            return State::bad;
        if (equalIgnoringCase(name, "Transfer-Encoding") &&
            (std::exchange(chunked, true) || !equalIgnoringCase(value, "chunked")))
            return State::bad;
    }
    if (sized && chunked) return State::bad;
    // These have no body whatever their fields announce, yet the fields were checked above all the
    // same.
    if (kind_ == Kind::responseToHead || (kind_ == Kind::response && !httpStatus::allowsBody(head.status)))
        return State::done;
    if (chunked) return State::chunkSize;
    if (sized || kind_ == Kind::request) return left_ > 0 ? State::body : State::done;
    // Only the end of the connection can end this body, so no other message can follow it.
    head.lastOfConnection = true;
    return State::bodyUntilEnd;
}

HttpParser::State HttpParser::parseChunkLine(std::string_view line) {
    if (!isHttpText(line)) return State::bad;
    if (state_ == State::chunkEnd) return line.empty() ? State::chunkSize : State::bad;
    // Trailers are counted and dropped; the 21st is bad.
    if (state_ == State::trailer) return line.empty() ? State::done : ++trailers_ > trailersMax ? State::bad : state_;
    // A chunk's extension is ignored: "2;x=y" gives 2, and "A" gives 10. Size 0 marks the last
    // chunk, after which trailers may come.
    if (!parseSize(takePiece(line, ";"), 16, left_)) return State::bad;
    return left_ > 0 ? State::chunk : State::trailer;
}
