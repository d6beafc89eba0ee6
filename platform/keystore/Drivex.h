#pragma once

#include <map>
#include <mutex>

#include "platform/crypto/SecureBytes.h"
#include "platform/queues/Lifetime.h"

// The driver interface: find a service, open it, call its methods. Some methods take addresses of the caller's memory
// as scalars, so services live in the process of the program that calls them.
namespace drivex {

using Status = std::int32_t;
namespace status {
inline constexpr Status success = 0;
inline constexpr Status failed = Status(0xe00002bc);  // also: no connection
inline constexpr Status noMemory = Status(0xe00002bd);
inline constexpr Status notPrivileged = Status(0xe00002c1);
inline constexpr Status badArgument = Status(0xe00002c2);
inline constexpr Status unsupported = Status(0xe00002c7);
inline constexpr Status ioError = Status(0xe00002ca);  // also: a request or a reply that cannot be coded
inline constexpr Status notOpen = Status(0xe00002cd);
inline constexpr Status notAuthenticated = Status(0xe00002ce);  // a wrong passcode or secret
inline constexpr Status notReady = Status(0xe00002d8);
inline constexpr Status noSpace = Status(0xe00002db);
inline constexpr Status notPermitted = Status(0xe00002e2);
inline constexpr Status notFound = Status(0xe00002f0);
}  // namespace status

using Connection = std::uint32_t;  // 0: none
using Port = std::uint32_t;

// One call of a method. Input and output may overlap: a service reads all it needs before it replies.
struct Call {
    std::uint32_t selector = 0;
    std::span<const std::uint64_t> scalars;
    ByteView input;
    std::uint64_t* scalarOutput = nullptr;
    MutableByteView output;
    std::size_t outputSize = 0;  // set by the service

    Status reply(ByteView bytes);  // noSpace when they do not fit
    Status replyScalar(std::uint64_t scalar);
};

// Called synchronously, from several threads at once.
class Service {
public:
    virtual ~Service() = default;
    virtual Status open(std::uint32_t /*connectionType*/) { return status::success; }
    virtual void close() {}
    virtual Status call(Call& call) = 0;
    virtual Status setNotificationPort(std::uint32_t /*type*/, Port, std::uint64_t /*reference*/) {
        return status::unsupported;
    }
};
using Services = std::vector<std::shared_ptr<Service>>;

// Where the service of that name hangs, under the platform's resources node.
std::string resourcePath(std::string_view name);

// The services that one program can reach, and its connections to them. For any thread.
class Registry : public std::enable_shared_from_this<Registry> {
public:
    static std::shared_ptr<Registry> current();

    void add(std::string path, std::string_view className, std::shared_ptr<Service> service);
    std::shared_ptr<Service> serviceAtPath(std::string_view path) const;
    Services servicesOfClass(std::string_view className) const;  // the oldest first
    // The handler runs, on the adding thread, for each service of the class that is added from now on.
    Subscription notifyOnMatch(std::string_view className, std::function<void()> handler);

    Status open(const std::shared_ptr<Service>& service, std::uint32_t connectionType, Connection& connection);
    void close(Connection connection);
    Status call(Connection connection, Call& call) const;
    Status setNotificationPort(Connection connection, std::uint32_t type, Port port, std::uint64_t reference) const;

private:
    struct Node {
        std::string path, className;
        std::shared_ptr<Service> service;
    };
    struct Matcher {
        std::string className;
        std::function<void()> handler;
    };

    std::shared_ptr<Service> serviceOf(Connection connection) const;

    mutable std::mutex mutex_;
    std::vector<Node> nodes_;
    std::map<std::uint32_t, Matcher> matchers_;
    std::map<Connection, std::shared_ptr<Service>> connections_;
    std::uint32_t lastNumber_ = 0;
};

}  // namespace drivex
