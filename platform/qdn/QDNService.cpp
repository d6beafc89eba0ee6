/*
 * Connects the delegates and actions of one topic with the Exchange that the program's services
 * share. Sends go out under this object's number; what comes in reaches hand() once for each
 * delegate, on that delegate's queue, and the envelope's kind decides which callback gets it. The
 * mutex guards the registrations and the actions, and hand() holds it only for lookups, so a
 * callback may add or remove delegates.
 */
#include "platform/qdn/QDNService.h"

#include <algorithm>

#include "platform/qdn/DeviceWatch.h"
#include "platform/qdn/Exchange.h"
#include "platform/queues/Program.h"
#include "platform/values/Binary.h"

using ether::Envelope;

// All that ties one delegate to the service. Erasing it lets go of the device watch and the
// subscription together.
struct QDNService::Registration {
    QDNServiceDelegate* delegate;
    std::shared_ptr<qdn::DeviceWatch> watch;
    Subscription listening;
};

QDNService::QDNService(std::string_view topic)
    : topic(topic), exchange_(Program::current().shared<qdn::Exchange>()), number_(exchange_->newServiceNumber()) {
    // Without the right the object is still made, but it stays mute: addDelegate returns early and
    // the device lists are empty.
    if (!exchange_->mayUse(topic)) qdn::qdnLog.error("This program has no right to the topic %{public}s", topic);
}

// Defined here because destroying the registrations needs the complete Registration, which the
// header only declares.
QDNService::~QDNService() = default;

void QDNService::addDelegate(QDNServiceDelegate& delegate, std::shared_ptr<Queue> queue) {
    // Adding a delegate twice therefore replaces its registration and puts it last, so another may
    // become the first, the one whose queue runs the actions.
    removeDelegate(delegate);
    if (!exchange_->mayUse(topic)) return;
    auto registration =
        std::make_unique<Registration>(Registration{&delegate, qdn::DeviceWatch::start(*this, delegate, queue)});
    const std::lock_guard lock(mutex_);
    // The handler keeps plain references to the service and the delegate, so the subscription has
    // to end before either is gone.
    registration->listening =
        exchange_->listen({.service = number_,
                           .topic = topic,
                           .queue = std::move(queue),
                           .hear = [this, &delegate](const qdn::Arrival& arrival) { hand(arrival, delegate); }});
    registrations_.push_back(std::move(registration));
}

void QDNService::removeDelegate(QDNServiceDelegate& delegate) {
    const std::lock_guard lock(mutex_);
    std::erase_if(registrations_, [&](const auto& registration) { return registration->delegate == &delegate; });
}

void QDNService::setProtobufActionForIncomingRequestsOfType(std::uint16_t type, ProtobufAction action) {
    const std::lock_guard lock(mutex_);
    actions_[{false, type}] = std::move(action);
}

void QDNService::setProtobufActionForIncomingResponsesOfType(std::uint16_t type, ProtobufAction action) {
    const std::lock_guard lock(mutex_);
    actions_[{true, type}] = std::move(action);
}

// Answers a copy, so that the action runs without the lock and may even replace itself meanwhile.
QDNService::ProtobufAction QDNService::actionFor(const QDNProtobuf& protobuf) const {
    const std::lock_guard lock(mutex_);
    const auto found = actions_.find({protobuf.isResponse, protobuf.type});
    return found == actions_.end() ? nullptr : found->second;
}

bool QDNService::isFirst(const QDNServiceDelegate& delegate) const {
    const std::lock_guard lock(mutex_);
    return !registrations_.empty() && registrations_.front()->delegate == &delegate;
}

Subscription QDNService::holdDelivery() { return Program::current().shared<qdn::Exchange>()->hold(); }

void QDNService::notNow(Duration pause) { exchange_->postpone(topic, pause); }

void QDNService::hand(const qdn::Arrival& arrival, QDNServiceDelegate& delegate) {
    if (arrival.tellsOfSpace) return delegate.serviceSpaceDidBecomeAvailable(*this);
    const Envelope& envelope = arrival.envelope;
    const QDNServiceDelegate::Account account = exchange_->roster.account();
    // Filled by position: the order must follow the fields of QDNMessageContext. Two dates or two
    // texts that changed places would still compile.
    const QDNMessageContext context{envelope.received,   envelope.waited,
                                    envelope.identifier, envelope.peerResponseIdentifier,
                                    envelope.toAddress,  envelope.receivedHere};
    if (envelope.kind == Envelope::Kind::receipt)
        return delegate.hasBeenDeliveredWithContext(*this, account, envelope.identifier, context);
    if (envelope.kind == Envelope::Kind::report) {
        const Error error = QDNSendError(envelope.outcome);
        return delegate.didSendWithSuccess(*this, account, envelope.identifier, !error, error, context);
    }

    // A message from a device carries no address, so its sender is named by prefix and device
    // identifier, a form that can be used as the destination of an answer.
    const std::string fromID =
        envelope.fromAddress.empty() ? std::string(qdn::devicePrefix) + envelope.from : envelope.fromAddress;
    if (envelope.isDictionary) {
        // The same limit as in sendMessage, so that a dictionary accepted there is not turned away
        // here for its number of values.
        const std::optional<Value> message = binary::decode(arrival.payload, QDNMaxMessageValues);
        if (!message || !message->as<Dictionary>())
            return qdn::qdnLog.error("A message on %{public}s is malformed", topic);
        return delegate.incomingMessage(*this, account, *message->as<Dictionary>(), fromID, context);
    }
    const QDNProtobuf protobuf{arrival.payload, envelope.type, envelope.isResponse};
    const ProtobufAction action = actionFor(protobuf);
    // Each delegate gets the arrival, so an action would run once for each of them. Only the first
    // one's turn runs it; the others do nothing.
    if (!action)
        delegate.incomingUnhandledProtobuf(*this, account, protobuf, fromID, context);
    else if (isFirst(delegate))
        action(protobuf, *this, account, fromID, context);
}

std::vector<QDNDevice> QDNService::devices() const {
    // The right is checked first because the result of findTopic is dereferenced.
    return exchange_->mayUse(topic) ? exchange_->roster.devices(*qdn::findTopic(topic)) : std::vector<QDNDevice>();
}

std::vector<QDNDevice> QDNService::devicesForBTUUID(const Uuid& bluetoothUUID) const {
    std::vector<QDNDevice> found = devices();
    std::erase_if(found, [&](const QDNDevice& device) { return device.bluetoothUUID != bluetoothUUID; });
    return found;
}

std::optional<QDNDevice> QDNService::deviceForFromID(std::string_view fromID) const {
    // This name stands for whichever device is active, which is of use as a destination but
    // identifies no sender.
    if (!exchange_->mayUse(topic) || fromID == QDNDefaultPairedDevice) return std::nullopt;
    return exchange_->roster.find(*qdn::findTopic(topic), fromID);
}

std::vector<QDNAccount> QDNService::accounts() const {
    const std::optional<QDNAccount> account = QDNAccount::current();
    return account ? std::vector{*account} : std::vector<QDNAccount>();
}

Result<std::string> QDNService::sendProtobuf(const QDNProtobuf& protobuf, const Destinations& destinations, int,
                                             const Dictionary& options) {
    return exchange_->send(number_, {.topic = topic, .type = protobuf.type, .isResponse = protobuf.isResponse},
                           protobuf.data, destinations, options);
}

Result<std::string> QDNService::sendMessage(const Dictionary& message, const Destinations& destinations, int,
                                            const Dictionary& options) {
    // Measured before encoding, so that a dictionary which the receiver could not decode is
    // refused here and not lost on arrival.
    const binary::Extent extent = binary::extentOf(message);
    if (!extent.isDecodable() || extent.values > QDNMaxMessageValues) return QDNError(QDNRefusal::tooLarge);
    Bytes payload;
    binary::encode(message, payload);
    return exchange_->send(number_, {.topic = topic, .isDictionary = true}, std::move(payload), destinations, options);
}

void QDNService::withdraw(const std::string& beginning) { exchange_->withdraw(beginning); }
