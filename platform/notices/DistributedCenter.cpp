/*
 * Gives a program its access to notifications between programs. The center checks and builds the
 * messages, while one NoteClient, shared by all calls, does the sending, the registering and the
 * delivery. Observers end in one of two ways: by the subscription they were given, or all together
 * by the owner they were added under.
 */
#include "platform/notices/DistributedCenter.h"

#include "platform/log/Log.h"
#include "platform/notices/NoteClient.h"
#include "platform/notices/NoteProtocol.h"
#include "platform/notices/NoticesLog.h"
#include "platform/queues/Program.h"

std::shared_ptr<DistributedCenter> DistributedCenter::current() {
    return Program::current().shared<DistributedCenter>();
}

DistributedCenter::DistributedCenter()
    : ownQueue_(Program::current().makeQueue("notices")), client_(std::make_shared<NoteClient>(Program::current())) {}

Error DistributedCenter::post(std::string_view name, std::optional<std::string> object,
                              std::optional<Dictionary> userInfo, Delivery delivery) {
    Dictionary message = note::makeMessage(note::method::post);
    message[note::key::name] = name;
    message[note::key::object] = object.value_or(std::string(note::anyObject));
    message[note::key::options] = delivery == Delivery::immediate ? note::postOption::deliverImmediately : 0;
    // The optional still counts as filled after its content has been moved out, so the check below
    // can test it, but has to read the value from the message.
    if (userInfo) message[note::key::userInfo] = std::move(*userInfo);

    Error error;
    if (name.empty())
        error = posixError(posix::invalidArgument, "a notification needs a name");
    else if (userInfo && !note::isPropertyListValue(message.at(note::key::userInfo)))
        error = posixError(posix::invalidArgument, "the user info is no property list");
    else
        error = client_->post(std::move(message));
    if (error) notices_log.error("Not posting \"%{public}s\": %{public}s", name, error.text);
    return error;
}

Error DistributedCenter::flush(Duration limit) {
    Error error = client_->flush(limit);
    // The prefix is added to the text alone; the code stays as the client gave it, so callers can
    // still compare it.
    if (error) error.text = "notewaved does not answer: " + error.text;
    return error;
}

Subscription DistributedCenter::observe(Observation observation, Handler handler) {
    const NoteClient::Token token = client_->add(nullptr, std::move(observation), std::move(handler));
    // Holds the client weakly, so a subscription that outlives the center does not keep its client
    // alive.
    return Subscription(weakly(client_.get(), [token](NoteClient& client) { client.remove(token); }));
}

Subscription DistributedCenter::observe(std::string_view name, Handler handler) {
    return observe({.name = std::string(name)}, std::move(handler));
}

void DistributedCenter::addObserver(const void* owner, Observation observation, Handler handler) {
    // Null is what observe() registers with, so it cannot serve as an owner; removing by it would
    // address those registrations.
    CHECK(owner);
    client_->add(owner, std::move(observation), std::move(handler));
}

void DistributedCenter::removeObserver(const void* owner) {
    CHECK(owner);
    client_->removeAllOf(owner);
}

void DistributedCenter::setSuspended(bool suspended) { client_->setSuspended(suspended); }
