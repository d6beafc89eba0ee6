#pragma once

#include <optional>
#include <string>
#include <vector>

inline constexpr std::string_view httpLineEnd = "\r\n";

namespace httpStatus {
enum Code : int {
    proceed = 100,  // "Continue"
    ok = 200,
    noContent = 204,
    notModified = 304,
    badRequest = 400,
    unauthorized = 401,
    notFound = 404,
    conflict = 409,
    expectationFailed = 417,
    tooManyRequests = 429,
    internalError = 500,
    insufficientStorage = 507,
};
inline bool isInterim(int status) { return status < ok; }
inline bool allowsBody(int status) { return !isInterim(status) && status != noContent && status != notModified; }
}  // namespace httpStatus

// Header fields in their order. Names are compared without regard to case.
class HttpHeaders {
public:
    using Field = std::pair<std::string, std::string>;

    HttpHeaders() = default;
    HttpHeaders(std::initializer_list<Field> fields) : fields_(fields) {}

    void add(std::string name, std::string value) { fields_.emplace_back(std::move(name), std::move(value)); }
    std::optional<std::string> find(std::string_view name) const;    // the first of that name
    bool lists(std::string_view name, std::string_view word) const;  // "Connection: upgrade, close" lists "close"
    bool asksToClose() const { return lists("Connection", "close"); }
    bool expectsContinue() const { return lists("Expect", "100-continue"); }

    const std::vector<Field>& fields() const { return fields_; }
    bool wellFormed() const;  // no name or value could be read as something else
    bool operator==(const HttpHeaders&) const = default;

private:
    std::vector<Field> fields_;
};

bool isHttpToken(std::string_view text);   // a method, or the name of a field
bool isHttpText(std::string_view text);    // without control characters other than tabs
bool isHttpTarget(std::string_view text);  // not empty, and without blanks either

// Up to and with the empty line.
std::string formatRequestHead(std::string_view method, std::string_view target, const HttpHeaders& headers);
std::string formatResponseHead(int status, const HttpHeaders& headers);
