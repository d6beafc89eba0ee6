#pragma once

#include <map>
#include <mutex>

#include "platform/qdn/QDNDevice.h"
#include "platform/qdn/QDNMessage.h"
#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"
#include "platform/values/Result.h"

class QDNService;

namespace qdn {
class Exchange;
struct Arrival;
}  // namespace qdn

// Called on the queue that it was added with, never from inside a call. The account is nothing on a device that is only
// paired.
class QDNServiceDelegate {
public:
    using Account = std::optional<QDNAccount>;
    using Devices = std::vector<QDNDevice>;

    // A message leaves the device's inbox when these, and the protobuf actions, have returned.
    virtual void incomingUnhandledProtobuf(QDNService&, const Account&, const QDNProtobuf&,
                                           const std::string& /*fromID*/, const QDNMessageContext&) {}
    virtual void incomingMessage(QDNService&, const Account&, const Dictionary&, const std::string& /*fromID*/,
                                 const QDNMessageContext&) {}

    // Exactly one for each send that was accepted, at the latest at its time-out. It goes to the delegates of the
    // object that sent; when that is gone to the topic's next delegate, also in the program's next life.
    virtual void didSendWithSuccess(QDNService&, const Account&, const std::string& /*identifier*/, bool /*success*/,
                                    const Error&, const QDNMessageContext&) {}
    // Once, after the report, if it was asked for: the peer's program was given the message.
    virtual void hasBeenDeliveredWithContext(QDNService&, const Account&, const std::string& /*identifier*/,
                                             const QDNMessageContext&) {}
    virtual void serviceSpaceDidBecomeAvailable(QDNService&) {}  // once after a refusal for "no space"

    // Each only for a real change, after devices() has it. The first passes over who is nearby or connected; the next
    // two get those that are.
    virtual void devicesChanged(QDNService&, const Devices&) {}
    virtual void nearbyDevicesChanged(QDNService&, const Devices&) {}
    virtual void connectedDevicesChanged(QDNService&, const Devices&) {}
    virtual void didSwitchActivePairedDevice(QDNService&, const std::optional<QDNDevice>&,
                                             const Task& /*acknowledge*/) {}
    virtual void accountsChanged(QDNService&, const std::vector<QDNAccount>&) {}

protected:
    ~QDNServiceDelegate() = default;
};

// Messages between devices on one topic of platform/qdn/Topics.cpp; docs/inside/device-messages.md has the promises.
// The program needs the topic in its entitlement, or it sees no devices and can neither send nor hear. Any number of
// objects may have one topic, and each hears every message.
//
// For any queue of its program. Making one starts nothing, and no call blocks, asks another program or calls back.
// Remove a delegate, or destroy the service, on that delegate's queue; a callback may do both.
class QDNService {
public:
    using Destinations = std::vector<std::string>;
    using ProtobufAction = std::function<void(const QDNProtobuf&, QDNService&, const QDNServiceDelegate::Account&,
                                              const std::string& fromID, const QDNMessageContext&)>;

    explicit QDNService(std::string_view topic);
    QDNService(const QDNService&) = delete;
    ~QDNService();

    // Messages that have waited arrive as soon as there is a delegate, so set the actions first.
    void addDelegate(QDNServiceDelegate& delegate, std::shared_ptr<Queue> queue);
    void removeDelegate(QDNServiceDelegate& delegate);

    // An action runs on the first delegate's queue, in place of the delegates' incomingUnhandledProtobuf.
    void setProtobufActionForIncomingRequestsOfType(std::uint16_t type, ProtobufAction action);
    void setProtobufActionForIncomingResponsesOfType(std::uint16_t type, ProtobufAction action);

    // While such a token lives, the program's incoming messages stay in the inbox, on all topics.
    static Subscription holdDelivery();

    // From inside the callback for a message: it stays in the inbox, and no receipt goes. After the pause it comes
    // again, and only then those of the topic that are behind it.
    void notNow(Duration pause);

    std::vector<QDNDevice> devices() const;  // in a stable order; a stopped one stays listed
    std::vector<QDNDevice> devicesForBTUUID(const Uuid& bluetoothUUID) const;
    std::optional<QDNDevice> deviceForFromID(std::string_view fromID) const;  // nothing for a stranger
    std::vector<QDNAccount> accounts() const;

    // Answers the message's identifier, or an error of QDNErrorDomain. With several destinations the report is about
    // the first. The priority changes nothing.
    Result<std::string> sendProtobuf(const QDNProtobuf& protobuf, const Destinations& destinations, int priority,
                                     const Dictionary& options = {});
    Result<std::string> sendMessage(const Dictionary& message, const Destinations& destinations, int priority,
                                    const Dictionary& options = {});

    // Takes back what the program has sent, also in an earlier life, under an identifier that begins so, unless it has
    // gone. Those sends are reported as failed.
    void withdraw(const std::string& beginning);

    const std::string topic;

private:
    struct Registration;

    void hand(const qdn::Arrival& arrival, QDNServiceDelegate& delegate);
    ProtobufAction actionFor(const QDNProtobuf& protobuf) const;
    bool isFirst(const QDNServiceDelegate& delegate) const;

    const std::shared_ptr<qdn::Exchange> exchange_;
    const std::uint64_t number_;

    mutable std::mutex mutex_;
    std::vector<std::unique_ptr<Registration>> registrations_;
    std::map<std::pair<bool, std::uint16_t>, ProtobufAction> actions_;  // by whether it is a response, and the type
};
