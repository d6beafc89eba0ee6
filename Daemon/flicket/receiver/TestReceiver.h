#pragma once

#include <gtest/gtest.h>

#include "Daemon/flicket/peers/TestPeers.h"
#include "Daemon/flicket/receiver/SDFlicketListener.h"
#include "Daemon/flicket/support/FlicketProtocol.h"
#include "platform/archive/TestArchives.h"
#include "platform/http/HttpMessage.h"

// For tests: a phone whose daemon runs a listener, with the test in the user's place, and senders that write HTTP by
// hand.
class TestReceiver : public testing::Test, protected TestPeers {
protected:
    // What a receiver operation has reported.
    struct Transfer {
        std::shared_ptr<SDNetworkOperation> operation;  // until its last event
        std::string sessionID;
        std::string events;                   // "2 6 5 10:-2", with the code of an error
        std::map<int, Dictionary> resultsOf;  // the last of each event
        std::vector<Dictionary> progress;
    };

    // An operation that the test runs in the daemon.
    struct Client {
        std::shared_ptr<SDNetworkOperation> operation;
        std::vector<std::pair<SFOperationEvent, Dictionary>> events;
    };

    // One TLS connection to the phone.
    struct Sender {
        struct Answer {
            int status;
            std::string head, body;
        };

        void write(const std::string& bytes);
        void hangUp();
        std::vector<Answer> answers() const;
        std::string statuses() const;  // "200 200 end"
        Dictionary message(std::size_t answer = 0) const;

        TestWorld& world;
        std::unique_ptr<Stream> stream = {};
        std::string received = {};
        bool ended = false;
    };

    TestReceiver();
    ~TestReceiver() override;

    void startDaemon(std::string_view mode = kSFOperationDiscoverableModeEveryone);
    void setMode(std::string_view mode);
    Client& runOperation(std::string_view kind, const Dictionary& properties = {}, const std::string& bundleID = {});

    Sender& connect(std::optional<SigningIdentity> identity = {},
                    const NetworkAddress& address = {"phone", kFlicketPort});
    Transfer& transfer() { return *transfers.back(); }
    void accept(const Dictionary& properties = {});
    void decline();

    static std::string request(std::string_view path, std::string_view body, HttpHeaders headers = {},
                               std::string_view method = "POST");
    static std::string message(std::string_view path, const Dictionary& body);
    static Dictionary askFor(const std::vector<std::string>& names, Array links = {});
    static std::string archiveOf(const testArchives::Tree& files);

    testArchives::Tree received() const;  // what lies in the folders of all transfers, the last one's as "Files/..."
    bool beamingQueueRuns();

    std::string senderHost = "desk";  // where connect() comes from
    TestProgram* daemon = nullptr;
    std::shared_ptr<SDFlicketListener> listener;
    std::vector<std::shared_ptr<Transfer>> transfers;
    std::vector<Error> listenerErrors;
    std::vector<Dictionary> information;

private:
    struct Manager;

    std::shared_ptr<Manager> manager_;
    TestDevice& desk_ = world.addDevice("desk");
    TestProgram* senders_ = nullptr;
};
