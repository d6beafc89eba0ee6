#pragma once

#include <functional>

#include "platform/kondu/Peer.h"
#include "vuvidir/OperationKeys.h"
#include "vuvidir/SFNode.h"

// What does the work of an operation. Lives on the main queue, in a shared_ptr; owned by its operation.
class OperationWorker : public std::enable_shared_from_this<OperationWorker> {
public:
    using Delegate = std::function<void(SFOperationEvent event, const Dictionary& results)>;

    virtual ~OperationWorker() = default;

    void setDelegate(Delegate delegate) { delegate_ = std::move(delegate); }
    bool hasDelegate() const { return delegate_ != nullptr; }

    virtual void stop() = 0;  // may come at any time, also from inside notifyDelegate()

protected:
    // The delegate may stop and release the worker: whoever goes on afterwards holds shared_from_this().
    void notifyDelegate(SFOperationEvent event, const Dictionary& results);

private:
    Delegate delegate_;
};

// Sends items to a person.
class SenderWorker : public OperationWorker {
public:
    virtual void setProperty(const Value& value, std::string_view key) = 0;  // null removes
    virtual void start() = 0;
    virtual bool send() = 0;  // false: a send is in progress

    // The sending app; set before start().
    std::string clientBundleID;
    kondu::Peer client;
};

// The receiving server. Reports each peer's connection as kSFOperationEventNewOperation.
class ListenerWorker : public OperationWorker {
public:
    virtual void start() = 0;
    virtual std::string description() const = 0;

    // Set before start() where the operation is a client's.
    std::string clientBundleID;
    int clientPid = 0;
};

// Serves one peer's connection.
class ReceiverWorker : public OperationWorker {
public:
    virtual void setContactsOnly(bool contactsOnly) = 0;
    virtual void setSessionID(const std::string& sessionID) = 0;
    virtual void start() = 0;
    virtual void schedule() = 0;  // requests are read from now on

    // The user's answer. A destination is given only where the user's side names one.
    virtual void setDestination(const std::string& url) = 0;
    virtual void setShouldExtractImagesFromStirpics(bool extract) = 0;
    virtual void setReplyData(const std::optional<Bytes>& data) = 0;
    virtual bool accept() = 0;

    // Set before start() where a client gets the events.
    std::string clientBundleID;
};

// Reports a table as kSFOperationEventInformation whenever it changes.
class StatusWorker : public OperationWorker {
public:
    virtual void start() = 0;
};

// The same with values that a client can set: the workers of the controller and information kinds.
class SettingsWorker : public StatusWorker {
public:
    virtual void setProperty(const Value& value, std::string_view key) = 0;  // null removes
};

// Records which activity of the share sheet the user chose.
class LoggerWorker {
public:
    virtual ~LoggerWorker() = default;
    virtual void logActivityType(const std::optional<std::string>& activityType,
                                 const std::optional<std::string>& sessionID) = 0;
};

// Resolves or ejects one node.
class NodeWorker : public OperationWorker {
public:
    virtual int start() = 0;  // 0, or the code of the node error domain for which it could not begin

    // Set before start().
    std::string protocol;  // empty: the node's default
    std::optional<std::int64_t> flags;
};

// How the program builds the worker of each kind: `Program::current().shared<OperationWorkers>()`, filled in before
// the daemon starts. An operation of a kind without a factory fails like one of an unknown kind.
struct OperationWorkers {
    template <class Worker, class... Arguments>
    using Factory = std::function<std::shared_ptr<Worker>(Arguments...)>;

    Factory<SenderWorker, const SFNode& /*person*/, Array /*items*/, Dictionary /*sandboxExtensions*/> sender;
    Factory<ListenerWorker> listener;
    Factory<ReceiverWorker, const Value& /*connection*/> receiver;  // nullptr: the value is no HTTP server connection
    Factory<SettingsWorker> controller, information;
    Factory<StatusWorker> status;
    Factory<LoggerWorker> logger;
    Factory<NodeWorker, SFNodeRef> resolver, ejecter;
};
