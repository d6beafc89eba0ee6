#pragma once

#include "Daemon/core/OperationWorkers.h"

// Workers for tests: they do nothing but note their calls, and report what the test tells them to.
struct FakeWorkers {
    template <class Contract>
    struct Worker : Contract {
        explicit Worker(FakeWorkers& all) : all(all) {}
        void stop() override { note("stop"); }
        void note(std::string call) { all.calls.push_back(std::move(call)); }
        using Contract::notifyDelegate;

        FakeWorkers& all;
    };

    struct Sender : Worker<SenderWorker> {
        using Worker::Worker;
        void setProperty(const Value& value, std::string_view key) override { properties[key] = value; }
        void start() override { note("start"); }
        bool send() override { return all.agrees; }

        std::string person;
        Array items;
        Dictionary sandboxExtensions, properties;
    };

    struct Listener : Worker<ListenerWorker> {
        using Worker::Worker;
        void start() override { note("start"); }
        std::string description() const override { return "server"; }
    };

    struct Receiver : Worker<ReceiverWorker> {
        using Worker::Worker;
        void setContactsOnly(bool contactsOnly) override { note(contactsOnly ? "contacts" : "everyone"); }
        void setSessionID(const std::string& identifier) override { sessionID = identifier; }
        void start() override { note("start"); }
        void schedule() override { note("schedule"); }
        void setDestination(const std::string& url) override { note("to " + url); }
        void setShouldExtractImagesFromStirpics(bool extract) override { extracts = extract; }
        void setReplyData(const std::optional<Bytes>& data) override { replyData = data; }
        bool accept() override {
            note("accept");
            return all.agrees;
        }

        std::string sessionID;
        bool extracts = false;
        std::optional<Bytes> replyData;
    };

    struct Settings : Worker<SettingsWorker> {
        using Worker::Worker;
        void start() override { note("start"); }
        void setProperty(const Value&, std::string_view key) override { note("set " + std::string(key)); }
    };

    struct Status : Worker<StatusWorker> {
        using Worker::Worker;
        void start() override { note("start"); }
    };

    struct Resolver : Worker<NodeWorker> {
        using Worker::Worker;
        int start() override { return protocol.empty() ? -2 : 0; }
    };

    struct Logger : LoggerWorker {
        explicit Logger(FakeWorkers& all) : all(all) {}
        void logActivityType(const std::optional<std::string>& type, const std::optional<std::string>& id) override {
            all.calls.push_back("log " + type.value_or("none") + " " + id.value_or("none"));
        }

        FakeWorkers& all;
    };

    struct ServerConnection : Object {};

    OperationWorkers factories() {
        return {
            .sender =
                [this](const SFNode& person, Array items, Dictionary sandboxExtensions) {
                    const auto worker = make(sender);
                    worker->person = person.realName;
                    worker->items = std::move(items);
                    worker->sandboxExtensions = std::move(sandboxExtensions);
                    return worker;
                },
            .listener = [this] { return make(listener); },
            .receiver =
                [this](const Value& connection) {
                    return connection.object<ServerConnection>() ? make(receiver) : nullptr;
                },
            .controller = [this] { return make(settings); },
            .information = [this] { return make(settings); },
            .status = [this] { return std::make_shared<Status>(*this); },
            .logger = [this] { return std::make_shared<Logger>(*this); },
            .resolver = [this](SFNodeRef) { return std::make_shared<Resolver>(*this); },
        };
    }

    std::vector<std::string> takeCalls() { return std::exchange(calls, {}); }

    std::vector<std::string> calls;
    bool agrees = true;  // what send() and accept() answer

    // The latest of each kind.
    std::weak_ptr<Sender> sender;
    std::weak_ptr<Listener> listener;
    std::weak_ptr<Receiver> receiver;
    std::weak_ptr<Settings> settings;

private:
    template <class T>
    std::shared_ptr<T> make(std::weak_ptr<T>& latest) {
        const auto worker = std::make_shared<T>(*this);
        latest = worker;
        return worker;
    }
};
