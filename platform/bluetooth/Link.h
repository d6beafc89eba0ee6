#pragma once

#include "platform/queues/Queue.h"
#include "platform/values/Error.h"

namespace bluetooth {

class LinkChannel;
class LinkEnd;

inline constexpr std::size_t packetSizeMax = 512, portSizeMax = 64;

// Granted only between own or paired devices; an encrypted link ends when they no longer are.
enum class Encryption { no, yes };

// One end of a connection between two programs on near devices. Packets arrive whole, once and in order.
// Lives on its queue. Handlers and completions never run inside a call, and may destroy the link. Destroying it ends it
// at once: nothing more is called, packets that have not completed may be lost, and to the other end it has died.
class Link {
public:
    using Completion = std::function<void(const Error&)>;

    struct Handlers {
        Task connected;  // only at the end that called connect()
        std::function<void(const Bytes& packet)> received;
        Task encrypted;  // a plain link was raised, by either end
        // Once, after the last packet and all completions. No error: one of the ends closed it. Else, of posix::
        //   hostUnreachable  Bluetooth, distance or a cut     connectionReset  the other end or the neighbourhood died
        //   accessDenied     encryption with a stranger       noBuffers        too many links
        Completion ended;
    };

    // Waits until the device with that Bluetooth identifier is near and has a listener on the port, also over losses of
    // the neighbourhood. Give up with close(), or by destroying the link.
    static std::unique_ptr<Link> connect(std::shared_ptr<Queue> queue, const Uuid& peer, std::string_view port,
                                         Encryption encryption, Handlers handlers);
    ~Link();

    void setHandlers(Handlers handlers);  // for a link from a listener: inside the call that hands it over

    const Uuid& peer() const;  // the Bluetooth identifier, as the neighbourhood knows it
    bool isConnected() const;
    bool isEncrypted() const;

    // Completes once: when the other end has the packet, or with the loss. Waits while the link is not up yet, and
    // takes any number of packets: the caller bounds them. More than packetSizeMax bytes: posix::messageTooLong.
    void send(Bytes packet, Completion done = {});
    // Raises a plain link. Packets sent after a completion without error are encrypted. With a stranger it fails with
    // posix::accessDenied, and the link stays as it was.
    void encrypt(Completion done = {});
    // Sends what was accepted first, then both ends hear `ended`. A link that is not up yet fails what waits.
    void close();

private:
    friend class LinkListener;

    explicit Link(std::shared_ptr<LinkEnd> end) : end_(std::move(end)) {}

    const std::shared_ptr<LinkEnd> end_;
};

// Takes the links to one port of this device, for as long as it lives; of several listeners, the newest does. Lives on
// its queue, as its links do; they may outlive it. The handler refuses a link by dropping it.
class LinkListener {
public:
    using Accepted = std::function<void(std::unique_ptr<Link>)>;

    LinkListener(std::shared_ptr<Queue> queue, std::string_view port, Accepted accepted);
    ~LinkListener();

private:
    const std::shared_ptr<LinkChannel> channel_;
};

}  // namespace bluetooth
