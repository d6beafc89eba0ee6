#pragma once

#include "platform/values/Value.h"

// The one error type. Without a domain it is "no error" and reads as false. It crosses IPC, and lies in a
// dictionary as archive(error).
struct Error {
    std::string domain;
    std::int64_t code = 0;
    std::string text;
    Dictionary userInfo;

    explicit operator bool() const { return !domain.empty(); }
    bool is(std::string_view otherDomain, std::int64_t otherCode) const;
    bool operator==(const Error& other) const;
    std::string description() const;  // "POSIX 2 (No such file or directory)"

    Error underlying() const;
    Error withUnderlying(const Error& cause) const;

    static constexpr std::string_view className = "Error";
    Dictionary encode() const;
    static std::optional<Error> decode(const Dictionary& fields);
};

void PrintTo(const Error& error, std::ostream* out);

// The platform's own POSIX numbers. Callers and peers read them, and from 35 on they are not those of Linux.
namespace posix {
inline constexpr std::string_view domain = "POSIX";
enum Code : int {
    notPermitted = 1,
    noSuchFile = 2,
    inputOutput = 5,
    badDescriptor = 9,
    noMemory = 12,
    accessDenied = 13,
    busy = 16,
    exists = 17,
    crossDevice = 18,
    notDirectory = 20,
    isDirectory = 21,
    invalidArgument = 22,
    fileTooLarge = 27,
    noSpace = 28,
    brokenPipe = 32,
    tryAgain = 35,
    inProgress = 36,
    already = 37,
    messageTooLong = 40,
    notSupported = 45,
    addressInUse = 48,
    addressNotAvailable = 49,
    networkDown = 50,
    networkUnreachable = 51,
    connectionAborted = 53,
    connectionReset = 54,
    noBuffers = 55,
    notConnected = 57,
    timedOut = 60,
    connectionRefused = 61,
    linkLoop = 62,
    nameTooLong = 63,
    hostDown = 64,
    hostUnreachable = 65,
    notEmpty = 66,
    quotaExceeded = 69,
    overflow = 84,
    cancelled = 89,
    illegalSequence = 92,
    badMessage = 94,
    protocolError = 100,
};
Code fromErrno(int number);  // one that has no counterpart becomes inputOutput
}  // namespace posix

Error posixError(posix::Code code, std::string text = {});    // without a text: the usual one for the code
Error errnoError(int number, std::string_view subject = {});  // text: "subject: what errno says"

// The negative status codes of the utilities framework, and other plain statuses.
inline constexpr std::string_view osStatusDomain = "OSStatus";
Error statusError(std::int64_t status, std::string text = {});
