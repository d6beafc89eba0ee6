/*
 * Checks how HttpParser frames messages, by comparing a short text for each: the body and the
 * bytes left over, "more" or "bad". parse() plays the part of a connection that delivers a message
 * in steps, and expectAll() runs each case both whole and byte by byte. The two must agree, for
 * where the input is cut must not change the result.
 */
#include "platform/http/HttpParser.h"

#include <gtest/gtest.h>

namespace {

using Kind = HttpParser::Kind;

// "bad", "more", or the body and what is left over.
std::string parse(Kind kind, const std::string& message, std::size_t step) {
    HttpParser parser(kind);
    std::string body;
    std::size_t used = 0;
    for (std::size_t given = 0; given < message.size() && !parser.done() && !parser.bad();) {
        // The view starts at the first unused byte and grows by one step, as the parser keeps
        // nothing and must see unused bytes again.
        given = std::min(given + step, message.size());
        std::string_view input = std::string_view(message).substr(used, given - used);
        parser.readHead(input);
        for (std::string_view piece; !(piece = parser.readBody(input)).empty();) body += piece;
        // What remains in the view was not used; the rest of it is never given again.
        used = given - input.size();
    }
    // Only a body that lasts until the end becomes done by this; one cut short still gives "more".
    parser.endInput();
    return parser.bad() ? "bad" : !parser.done() ? "more" : body + "|" + message.substr(used);
}

void expectAll(Kind kind, std::initializer_list<std::pair<std::string, const char*>> cases) {
    for (const auto& [message, want] : cases)
        for (const std::size_t step : {message.size(), std::size_t{1}})
            EXPECT_EQ(parse(kind, message, step), want) << message.substr(0, 100);
}

std::string repeated(std::string_view text, std::size_t times) {
    std::string all;
    while (times--) all += text;
    return all;
}

TEST(HttpParsers, FrameRequestsOrRefuseThem) {
    // The odd case of the name and of "Chunked" shows that neither matters.
    const std::string post = "POST /Ask HTTP/1.1\r\n", chunked = post + "transfer-encoding: Chunked\r\n\r\n";
    // The cases for the size limits leave out the line end, since passing the limit must be enough
    // for "bad". The 101 short fields take about 600 bytes, far below headSizeMax, so it is their
    // number that is refused. 18446744073709551616 is 2 to the power of 64, one more than the size
    // can hold.
    expectAll(Kind::request,
              {
                  {post + "\r\nnext", "|next"},
                  {post + "Content-Length:\t3 \r\n\r\nabcnext", "abc|next"},
                  {chunked + "2;x=y\r\nab\r\nA\r\n0123456789\r\n0\r\nTrailer: 1\r\n\r\nnext", "ab0123456789|next"},
                  {post + "Content-Length: 4\r\n\r\nabc", "more"},
                  {chunked + "1\r\na\r\n0\r\n", "more"},
                  {"POST /Ask HTTP/1.0\r\n\r\n", "bad"},
                  {"POST  /Ask HTTP/1.1\r\n\r\n", "bad"},
                  {"POST /A sk HTTP/1.1\r\n\r\n", "bad"},
                  {post + "A: 1\nContent-Length: 1\r\n\r\n", "bad"},
                  {post + "Content-Length : 1\r\n\r\n", "bad"},
                  {post + "A: 1\r\n folded\r\n\r\n", "bad"},
                  {post + "Content-Length: +1\r\n\r\n", "bad"},
                  {post + "Content-Length: 18446744073709551616\r\n\r\n", "bad"},
                  {post + "Content-Length: 1\r\nContent-Length: 1\r\n\r\n", "bad"},
                  {post + "Content-Length: 1\r\nTransfer-Encoding: chunked\r\n\r\n", "bad"},
                  {post + "Transfer-Encoding: gzip\r\n\r\n", "bad"},
                  {post + "A: " + std::string(HttpParser::headSizeMax, 'a'), "bad"},
                  {post + repeated("A: 1\r\n", HttpParser::fieldsMax + 1) + "\r\n", "bad"},
                  {chunked + "0x1\r\n", "bad"},
                  {chunked + "1\r\nab\r\n", "bad"},
                  {chunked + "1;" + std::string(HttpParser::chunkLineMax, 'a'), "bad"},
                  {chunked + "0\r\n" + repeated("A: 1\r\n", HttpParser::trailersMax + 1), "bad"},
              });
}

TEST(HttpParsers, FrameResponsesOrRefuseThem) {
    // A 204 has no body in spite of its Content-Length, so "next" is left over. The HTTP/1.0
    // answer has no length and takes everything up to the end.
    expectAll(Kind::response, {
                                  {"HTTP/1.1 100 Continue\r\n\r\nnext", "|next"},
                                  {"HTTP/1.1 204\r\nContent-Length: 4\r\n\r\nnext", "|next"},
                                  {"HTTP/1.1 200 OK\r\nContent-Length: 1\r\n\r\nanext", "a|next"},
                                  {"HTTP/1.0 200 OK\r\n\r\nup to the end", "up to the end|"},
                                  {"HTTP/2 200 OK\r\n\r\n", "bad"},
                                  {"HTTP/1.1 0200 OK\r\n\r\n", "bad"},
                                  {"HTTP/1.1 -20 OK\r\n\r\n", "bad"},
                              });
    // The same head would announce four bytes of body in an ordinary response.
    expectAll(Kind::responseToHead, {{"HTTP/1.1 200 OK\r\nContent-Length: 4\r\n\r\nnext", "|next"}});
}

}  // namespace
