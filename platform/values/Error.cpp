/*
 * Builds errors from Linux errno values, the platform's own codes and plain statuses, and turns
 * them into text and dictionaries. A Linux number passes through fromErrno into the platform's
 * numbering, while its text is still looked up by the Linux number. A cause travels inside
 * userInfo as an archived value, so it goes along through encode and decode.
 */
#include "platform/values/Error.h"

#include <cerrno>
#include <cstring>
#include <ostream>

#include "platform/values/Archive.h"

namespace {

constexpr std::string_view underlyingKey = "UnderlyingError";

// Below this both sides count alike, but for EAGAIN.
constexpr int firstDiffering = 35;
// Searched from both sides, and the first match counts: ENOTSUP stands before ENOSYS, so toErrno
// turns notSupported into ENOTSUP.
constexpr std::pair<int, posix::Code> differing[] = {
    {EAGAIN, posix::tryAgain},
    {EINPROGRESS, posix::inProgress},
    {EALREADY, posix::already},
    {EMSGSIZE, posix::messageTooLong},
    {ENOTSUP, posix::notSupported},
    {ENOSYS, posix::notSupported},  // from a disk's driver
    {EADDRINUSE, posix::addressInUse},
    {EADDRNOTAVAIL, posix::addressNotAvailable},
    {ENETDOWN, posix::networkDown},
    {ENETUNREACH, posix::networkUnreachable},
    {ECONNABORTED, posix::connectionAborted},
    {ECONNRESET, posix::connectionReset},
    {ENOBUFS, posix::noBuffers},
    {ENOTCONN, posix::notConnected},
    {ETIMEDOUT, posix::timedOut},
    {ECONNREFUSED, posix::connectionRefused},
    {ELOOP, posix::linkLoop},
    {ENAMETOOLONG, posix::nameTooLong},
    {EHOSTDOWN, posix::hostDown},
    {EHOSTUNREACH, posix::hostUnreachable},
    {ENOTEMPTY, posix::notEmpty},
    {EDQUOT, posix::quotaExceeded},
    {EOVERFLOW, posix::overflow},
    {ECANCELED, posix::cancelled},
    {EILSEQ, posix::illegalSequence},
    {EBADMSG, posix::badMessage},
    {EPROTO, posix::protocolError},
};

int toErrno(posix::Code code) {
    for (const auto& [number, own] : differing)
        if (own == code) return number;
    return code;
}

std::string textOfErrno(int number) {
    // Gives null for an unknown number, and no std::string may be made from that.
    const char* text = strerrordesc_np(number);
    return text ? text : "Unknown error";
}

}  // namespace

bool Error::is(std::string_view otherDomain, std::int64_t otherCode) const {
    return domain == otherDomain && code == otherCode;
}

bool Error::operator==(const Error& other) const = default;

std::string Error::description() const {
    if (!*this) return "no error";
    return domain + " " + std::to_string(code) + (text.empty() ? "" : " (" + text + ")");
}

Error Error::underlying() const { return unarchive<Error>(userInfo.at(underlyingKey)).value_or(Error{}); }

Error Error::withUnderlying(const Error& cause) const {
    Error error = *this;
    // A cause that is no error adds nothing, so the copy keeps whatever cause it had.
    if (cause) error.userInfo[underlyingKey] = archive(cause);
    return error;
}

Dictionary Error::encode() const {
    return {{"code", code}, {"domain", domain}, {"text", text}, {"userInfo", userInfo}};
}

std::optional<Error> Error::decode(const Dictionary& fields) {
    const auto* domain = fields.find<std::string>("domain");
    const auto code = fields.at("code").to<std::int64_t>();
    // Domain and code must be there and of the right type; text and userInfo may be missing.
    if (!domain || !code) return {};
    return Error{*domain, *code, fields.get("text", ""), fields.get("userInfo", Dictionary{})};
}

void PrintTo(const Error& error, std::ostream* out) { *out << error.description(); }

posix::Code posix::fromErrno(int number) {
    for (const auto& [theirs, own] : differing)
        if (theirs == number) return own;
    // 2 stays 2, ETIMEDOUT has become 60 above, and 0, negative numbers and unlisted ones from 35
    // on end as inputOutput.
    return number > 0 && number < firstDiffering ? static_cast<Code>(number) : inputOutput;
}

Error posixError(posix::Code code, std::string text) {
    return {std::string(posix::domain), code, text.empty() ? textOfErrno(toErrno(code)) : std::move(text)};
}

Error errnoError(int number, std::string_view subject) {
    // The text comes from the errno itself, since two may share a code: ENOSYS keeps its own
    // wording though its code is notSupported.
    return posixError(posix::fromErrno(number),
                      (subject.empty() ? "" : std::string(subject) + ": ") + textOfErrno(number));
}

Error statusError(std::int64_t status, std::string text) {
    return {std::string(osStatusDomain), status, std::move(text)};
}
