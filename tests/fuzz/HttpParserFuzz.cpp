// Whatever the bytes are, the parser must read the same messages from them whole as in pieces, and a head that it
// accepts must read the same once it is written out again.
#include "platform/http/HttpParser.h"
#include "platform/http/HttpUrl.h"
#include "platform/values/Check.h"
#include "tests/fuzz/Readers.h"

namespace {

// The comparison covers the two flags too, so cutting the input differently must not change where
// a message ends or fails.
struct Message {
    HttpParser::Head head;
    std::string body;
    bool done = false, bad = false;
    bool operator==(const Message&) const = default;
};

std::vector<Message> parse(HttpParser::Kind kind, std::string_view bytes, std::size_t step) {
    // Starts with one message and gains another after each finished one. The last is therefore the
    // one in progress, and front() is valid even for input without a message.
    std::vector<Message> messages(1);
    HttpParser parser(kind);
    std::string waiting;
    for (std::size_t given = 0; given < bytes.size() && !parser.bad(); given += step) {
        // What the parser left of the earlier pieces goes in front of the new one.
        std::string_view input = waiting.append(bytes.substr(given, step));
        while (true) {
            parser.readHead(input);
            Message& message = messages.back();
            for (std::string_view piece; !(piece = parser.readBody(input)).empty();) message.body += piece;
            if (parser.hasHead()) message.head = parser.head;
            message.done = parser.done();
            message.bad = parser.bad();
            if (!parser.done()) break;
            // One piece can hold several messages, so a new parser goes on with the same input at
            // once.
            parser = HttpParser(kind);
            messages.emplace_back();
        }
        // The input is a view into waiting itself, so its rest is copied to a new string before
        // the old one is replaced.
        waiting = std::string(input);
        // A head that is still incomplete at the limit must have been refused, which bounds what
        // is kept between pieces.
        CHECK(parser.bad() || waiting.size() < HttpParser::headSizeMax);
    }
    return messages;
}

// The first byte chooses the size of the pieces.
void readMessages(ByteView input) {
    if (input.size() < 2) return;
    // Adding 1 keeps the step above 0, with which parse would never advance. The "1" that begins
    // the first example has the value 49, so its pieces are 50 bytes long.
    const std::size_t step = input[0] + 1;
    const std::string_view bytes = asText(input.subspan(1));
    for (const auto kind : {HttpParser::Kind::request, HttpParser::Kind::response}) {
        const std::vector<Message> messages = parse(kind, bytes, bytes.size());
        CHECK(messages == parse(kind, bytes, step));

        const HttpParser::Head& head = messages.front().head;
        CHECK(head.headers.wellFormed());
        // Without a method there is no request to write out.
        if (head.method.empty()) continue;
        const std::string again = formatRequestHead(head.method, head.target, head.headers);
        // The written form can be longer than what was read, and one above the limit would rightly
        // be refused.
        if (again.size() <= HttpParser::headSizeMax) CHECK(parse(kind, again, again.size()).front().head == head);
    }
}

// Where an answer or a stranger's link leads.
void readUrl(ByteView bytes) {
    static const HttpUrl here = *HttpUrl::parse("https://[fe80::1%25a]:1/a/b?c");
    // The input is read as a full URL and also as a reference from a page, so "../d#e" gets its
    // turn as well.
    for (const auto& url : {HttpUrl::parse(asText(bytes)), here.resolving(asText(bytes))}) {
        if (!url) continue;
        const auto again = HttpUrl::parse(url->text(), url->scheme);
        // The text of an accepted URL must be stable, though it may differ from the input.
        CHECK(again && again->text() == url->text());
    }
}

}  // namespace

std::vector<Reader> readers() {
    // In the first example the next request follows "abc" directly, so a body read too far would
    // swallow it. The last answer gives no length, so by the rules of HTTP its body runs until the
    // connection closes.
    const char *sized =
                   "1POST /Ask HTTP/1.1\r\nContent-Length: 3\r\nConnection: a, close\r\n\r\nabcGET / HTTP/1.1\r\n\r\n",
               *chunked = "2PUT /Up HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n2;x\r\nab\r\n0\r\nA: b\r\n\r\n",
               *answers =
                   "3HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 200 OK\r\nContent-Length: 1\r\n\r\naHTTP/1.0 200\r\n\r\nb";
    return {{readMessages, {toBytes(sized), toBytes(chunked), toBytes(answers)}},
            {readUrl, {toBytes("https://[fe80::1%25a]:1/a?b"), toBytes("//b.example/c"), toBytes("../d#e")}}};
}
