/*
 * Looks up and checks header fields, and formats the heads of HTTP/1.1 requests and responses. The
 * formatting functions insert names, values and targets as they are, so a caller has to check them
 * first with wellFormed() and isHttpTarget().
 */
#include "platform/http/HttpMessage.h"

#include <algorithm>

#include "platform/values/Text.h"

namespace {

constexpr unsigned char deleteCharacter = 0x7f;

std::string_view reasonFor(int status) {
    switch (status) {
        case httpStatus::proceed: return "Continue";
        case httpStatus::ok: return "OK";
        case httpStatus::noContent: return "No Content";
        case httpStatus::badRequest: return "Bad Request";
        case httpStatus::unauthorized: return "Unauthorized";
        case httpStatus::notFound: return "Not Found";
        case httpStatus::expectationFailed: return "Expectation Failed";
        case httpStatus::internalError: return "Internal Server Error";
        case httpStatus::insufficientStorage: return "Insufficient Storage";
        // Any other code still gets a phrase: 418 becomes "HTTP/1.1 418 Status".
        default: return "Status";
    }
}

std::string formatHead(std::string firstLine, const HttpHeaders& headers) {
    std::string head = std::move(firstLine) + "\r\n";
    for (const auto& [name, value] : headers.fields()) head.append(name).append(": ").append(value).append("\r\n");
    // The empty line ends the head, even if there are no fields.
    return head + "\r\n";
}

}  // namespace

std::optional<std::string> HttpHeaders::find(std::string_view name) const {
    // The first of several fields with the same name wins.
    for (const Field& field : fields_)
        if (equalIgnoringCase(field.first, name)) return field.second;
    return {};
}

// Searches every field of that name, as a list may be spread over several: "Connection:
// keep-alive, Close" lists "close".
bool HttpHeaders::lists(std::string_view name, std::string_view word) const {
    for (const Field& field : fields_)
        if (equalIgnoringCase(field.first, name))
            for (const std::string& listed : split(field.second, ','))
                if (equalIgnoringCase(trimmed(listed), word)) return true;
    return false;
}

bool HttpHeaders::wellFormed() const {
    return std::ranges::all_of(fields_,
                               [](const Field& field) { return isHttpToken(field.first) && isHttpText(field.second); });
}

bool isHttpToken(std::string_view text) {
    return !text.empty() && std::ranges::all_of(text, [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
               std::string_view("!#$%&'*+-.^_`|~").find(c) != std::string_view::npos;
    });
}

bool isHttpText(std::string_view text) {
    // As unsigned, bytes from 0x80 up pass; a signed char would make them negative and fail the
    // comparison with the space. CR and LF are refused, and an empty text passes.
    return std::ranges::all_of(text, [](unsigned char c) { return c == '\t' || (c >= ' ' && c != deleteCharacter); });
}

bool isHttpTarget(std::string_view text) {
    // A blank would end the target early in the request line, where blanks separate the parts.
    return !text.empty() && isHttpText(text) && text.find_first_of(" \t") == std::string_view::npos;
}

std::string formatRequestHead(std::string_view method, std::string_view target, const HttpHeaders& headers) {
    return formatHead(std::string(method).append(" ").append(target).append(" HTTP/1.1"), headers);
}

std::string formatResponseHead(int status, const HttpHeaders& headers) {
    return formatHead("HTTP/1.1 " + std::to_string(status).append(" ").append(reasonFor(status)), headers);
}
