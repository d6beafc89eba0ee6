#include "Daemon/core/SDKonduDaemon.h"

#include <gtest/gtest.h>

#include "platform/kondu/Proxy.h"
#include "platform/testing/TestWorld.h"
#include "vuvidir/SDKonduDaemonProtocol.h"

namespace {

using Texts = std::vector<std::string>;

// Serves for both directions.
struct Chat {
    virtual ~Chat() = default;
    virtual void say(std::string text) = 0;
};

}  // namespace

KONDU_INTERFACE(Chat, "Chat", (say))

namespace {

struct ChatService final : SDKonduDaemon, Chat {
    explicit ChatService(Texts& notes) : notes(notes) {}

    std::string konduServiceName() const override { return "chat"; }
    std::shared_ptr<kondu::Target> exportedInterface() override { return exportAs<Chat>(this); }
    const kondu::Interface& remoteObjectInterface() const override { return kondu::interfaceOf<Chat>(); }
    bool shouldAcceptNewConnection(const ConnectionRef& connection) override {
        return connection->peer().bundle != "stranger";
    }
    void connectionEstablished(const ConnectionRef& connection) override {
        remoteObjectProxyForConnection<Chat>(connection, [](Chat& client) { client.say("welcome"); });
    }
    void connectionInvalidated(const ConnectionRef& connection) override {
        notes.push_back(connection->peer().bundle + " left " + std::to_string(activeConnections().size()));
    }
    void say(std::string text) override {
        dispatchQueue()->assertCurrent();
        notes.push_back(currentConnection()->peer().bundle + " says " + text);
    }

    Texts& notes;
};

struct ChatClient final : Chat {
    ChatClient(std::string name, Texts& notes) : name(std::move(name)), notes(notes) {}
    void say(std::string text) override { notes.push_back(name + " hears " + text); }

    const std::string name;
    Texts& notes;
};

struct KonduDaemon : testing::Test {
    KonduDaemon() {
        daemon.run([&] {
            service.setDispatchQueue(Program::current().makeQueue("chat"));
            service.activateService();
            // Right after the activation, before the queue has seen it.
            service.enumerateRemoteObjectProxiesUsingBlock<Chat>([](Chat& client, bool&) { client.say("early"); });
        });
    }

    TestProgram& join(const std::string& name) {
        TestProgram& app = phone.client({.identifier = name});
        app.keep(app.run([&] {
            const auto connection = kondu::Connection::toService("chat", SFMainQueue());
            connection->exportObject<Chat>(std::make_shared<ChatClient>(name, notes));
            connection->remote<SDKonduDaemonProtocol>()->establishConnectionWithCompletionHandler(
                [this, name](Error error) {
                    if (error) notes.push_back(name + " is refused");
                });
            connection->remote<Chat>()->say("hello");
            return connection;
        }));
        return app;
    }
    Texts settled() {
        world.settle();
        return std::exchange(notes, {});
    }
    void broadcast(bool toFirstOnly) {
        daemon.run([&] {
            service.enumerateRemoteObjectProxiesUsingBlock<Chat>([toFirstOnly](Chat& client, bool& stop) {
                client.say("news");
                stop = toFirstOnly;
            });
        });
    }

    Texts notes;
    TestWorld world;
    TestDevice& phone = world.addDevice();
    TestProgram& daemon = phone.install({.identifier = "daemon", .services = {"chat"}});
    ChatService& service = *daemon.keep(daemon.run([&] { return std::make_shared<ChatService>(notes); }));
};

TEST_F(KonduDaemon, ServesAcceptedClientsUntilTheyLeave) {
    TestProgram& ada = join("ada");
    EXPECT_EQ(settled(), (Texts{"ada says hello", "ada hears welcome"}));
    join("stranger");
    EXPECT_EQ(settled(), Texts{"stranger is refused"});
    join("bo");
    settled();

    broadcast(false);
    EXPECT_EQ(settled(), (Texts{"ada hears news", "bo hears news"}));
    broadcast(true);
    EXPECT_EQ(settled(), Texts{"ada hears news"});

    ada.kill();
    EXPECT_EQ(settled(), Texts{"ada left 1"});
    service.invalidateService();
    EXPECT_EQ(settled(), Texts{"bo left 0"});
}

TEST_F(KonduDaemon, IsActivatedOnlyOnce) {
    daemon.run([&] { service.activateService(); });
    world.settle();
    EXPECT_EQ(phone.log->count("Activating chat"), 1);
    EXPECT_EQ(phone.log->count("Activate already called"), 1);
}

}  // namespace
