#pragma once

#include <gtest/gtest.h>

#include <list>

#include "Daemon/flicket/peers/TestPeers.h"
#include "Daemon/flicket/sender/SDFlicketSession.h"
#include "platform/http/HttpServer.h"

// A receiver on a host of its own that answers as a test tells it to.
struct ScriptedReceiver {
    struct Answer {
        int status = 200;
        Bytes body = {};
        bool held = false;  // until TestSender::answer()
    };

    struct Request {
        std::string path;
        HttpHeaders headers;
        std::uint16_t clientPort;
        CertificateChain clientChain;
        Bytes body = {};
        Task respond = {};
    };

    Dictionary bodyOf(std::string_view path) const;  // of the newest such request
    const Request& request(std::string_view path) const;
    std::size_t count(std::string_view path) const;

    SFNode node;
    std::map<std::string, Answer> answers;  // by path
    bool readsUploads = true;
    std::vector<std::shared_ptr<Request>> requests;
    int closedConnections = 0;
    TestProgram* program = nullptr;
};

// What the programs of a TestSender write to, and so must outlive them.
struct SenderRecords {
    std::vector<std::pair<SFOperationEvent, Dictionary>> reported;
    std::list<ScriptedReceiver> scripted;
    const TemporaryFolder folder;
};

// For tests: conveyd with its sending side on the phone of TestPeers, and what its sessions report.
class TestSender : public testing::Test, protected SenderRecords, protected TestPeers {
protected:
    static constexpr int plainFlags = 0x169, pipeliningFlags = 0x1E7;

    TestSender();

    // With an address it is a device of that account.
    ScriptedReceiver& addScripted(const std::string& name, int flags = plainFlags, const std::string& address = {});
    void answer(ScriptedReceiver& receiver, std::string_view path);
    Value makeFile(const Path& name, std::string_view content = "content");  // answers its URL

    // Forgets the events so far, and lets time pass.
    SDFlicketSession& send(const SFNode& person, Array items, Duration time = 10s);
    void stop(SDFlicketSession& session);
    std::string events() const;     // "11 3 6 5 7 9"; a run of sevens counts once
    std::string errorText() const;  // "-1 POSIX 32": the last event's code, with its cause
    const Dictionary& lastResults() const { return reported.back().second; }

    SendingApp app{"com.example.app", {}};
    Dictionary properties{{kSFOperationSessionIDKey, "session"}};
    TestProgram& daemon;
    const Path files = canonical(folder.path());  // where makeFile() writes
};
