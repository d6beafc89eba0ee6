#include "Daemon/browsing/shares/SDSharePointBrowser.h"

#include "Daemon/browsing/BrowsingNames.h"
#include "Daemon/browsing/TestBrowsing.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/contacts/ContactStore.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/values/PropertyList.h"

namespace {

using Browser = SDSharePointBrowser;

std::string reply(std::string_view body, int status = 200) {
    return formatText("HTTP/1.1 %d X\r\nContent-Length: %d\r\n\r\n%s", status, body.size(), body);
}

std::string replyWith(const Dictionary& fields, std::size_t paddedSize = 0) {
    std::string body(asText(*plist::write(fields, plist::Format::xml)));
    body.resize(std::max(body.size(), paddedSize), ' ');
    return reply(body);
}

const std::string opened = replyWith({{"askID", "7 &"}}), undecided = replyWith({{"askStatus", "unknown"}});
const Dictionary consent{{"askStatus", "accepted"}, {"askToken", "token"}};

// The computer that shares the disc. Each request comes on a connection of its own, and is answered by the test.
struct DiscOwner {
    struct Request {
        std::string text;
        Stream* stream;
    };
    std::list<Request> requests;
    std::string states;  // those that the browser has told
};

class SharePoints : protected DiscOwner, public TestBrowsing {
protected:
    SharePoints() {
        owner_.run([this] {
            const auto accepted = [this](NetworkConnection connection) {
                Request& request = requests.emplace_back(Request{{}, owner_.keep(std::move(connection.stream)).get()});
                request.stream->received = [&request](std::string_view data) {
                    request.text += data;
                    return data.size();
                };
                request.stream->ended = [] {};
                request.stream->closed = [](const Error&) {};
                request.stream->start(Program::current().mainQueue);
            };
            owner_.keep(*network.host("others")->listen(8080, "", Program::current().mainQueue, accepted));
        });
    }

    static TxtRecord record(const std::string& system) {
        return {{"sys", system}, {"nameless", "dkVT=x"}, {"disk2", R"(dkVN=Tom\, Dick)"}, {"disk1", "dkVN=Other"}};
    }

    void browse(const std::string& system = "dkVF=0x200,dkCC=0", std::uint64_t flags = Browser::askServerFirst,
                const std::string& domain = "local", std::string_view protocol = kSFNodeProtocolOptDisc) {
        stop();
        withdraw("The.Den", type);
        requests.clear();
        states.clear();
        publish({"The.Den", type = "_" + std::string(protocol) + "._tcp.", domain}, record(system));
        daemon.run([&] {
            browser = Browser::make(std::string(protocol), 0, flags).get();
            browser->protocols = {"kfp", "smb"};
            browser->delegate = [this](Browser& sender, int) { states += std::to_string(sender.connectionState()); };
            browser->setHallonetInfo("The.Den", domain, Browser::ResolveService::yes);
            browser->start();
        });
        world.advance(1ms);
    }

    void stop() {
        if (browser) daemon.run([this] { std::exchange(browser, nullptr)->stop(); });
        world.advance(1ms);
    }

    void answer(const std::string& text) {
        requests.back().stream->write(toBytes(text));
        world.advance(1ms);
    }

    void moveCount() { setTxtRecord("The.Den", type, record("dkVF=0x200,dkCC=" + std::to_string(++count_))); }

    Texts requestLines() const {
        Texts lines;
        for (const Request& request : requests) lines.push_back(request.text.substr(0, request.text.find(" HTTP/1.1")));
        return lines;
    }

    const std::string ask = "POST /disc-ask", status = "GET /disc-ask-status?askID=7%20%26";
    std::string type;
    Browser* browser = nullptr;

private:
    TestProgram& owner_ = world.addDevice("den").client();
    int count_ = 0;
};

TEST_F(SharePoints, TheRecordSaysWhetherToAsk) {
    browse("dkVF=0");
    EXPECT_EQ(states, "63");
    browse("dkVF=512", 0);
    EXPECT_EQ(states, "15");
    browse("dkVF=0x100", 0, "local", kSFNodeProtocolNetDisk);
    EXPECT_EQ(browser->serverURL, "smb://others.local:8080");
    EXPECT_EQ(browser->protocol, "smb");
    EXPECT_TRUE(requests.empty());

    phoneDiscovery->fail(discoveryError::make(discoveryError::unknown));
    browse();
    EXPECT_EQ(states, "2");
}

TEST_F(SharePoints, TheAskNamesTheFirstDiskAndGoesToTheFirstAddressThatAnswers) {
    saveContact({.identifier = "me", .givenName = "Ann", .familyName = "Lee"});
    phone.run([] { *ContactStore().setMeCard("me"); });
    phoneDiscovery->earlierAddresses = {"nowhere"};
    browse();
    ASSERT_EQ(requestLines(), Texts{ask});
    const std::string& text = requests.front().text;
    EXPECT_TRUE(text.find("\r\nHost: others.local:8080\r\n") != text.npos) << text;
    const std::string computer = daemon.run([] { return SDStatusMonitor::sharedMonitor()->someComputerName(); });
    EXPECT_EQ(*plist::readDictionary(asBytes(text.substr(text.find("\r\n\r\n") + 4))),
              (Dictionary{{"askDevice", "disk2"}, {"computer", computer}, {"user", "Ann Lee"}}));
}

TEST_F(SharePoints, EachReplyEndsTheAskOrLeavesItOpen) {
    const struct {
        const char* name;
        std::string toAsk, toStatus;
        std::string end;  // the state that is told after the last reply, if any
    } cases[] = {
        {"accepted", opened, replyWith(consent), "4"},
        {"as large as may be", opened, replyWith(consent, SDRemoteDisc::replySizeMax), "4"},
        {"larger", opened, replyWith(consent, SDRemoteDisc::replySizeMax + 1), "7"},
        {"no token", opened, replyWith({{"askStatus", "accepted"}, {"askToken", 1}}), "7"},
        {"declined", opened, replyWith({{"askStatus", "declined"}}), "7"},
        {"another word", opened, replyWith({{"askStatus", "busy"}}), "6"},
        {"no status", opened, replyWith({{"askStatus", true}}), "7"},
        {"undecided", opened, undecided, ""},
        {"an unreadable status", opened, reply("?"), ""},
        {"an unreadable ask reply", reply("?"), "", "7"},
        {"no identifier", replyWith({{"askID", Array()}}), "", "7"},
        {"409", reply("", 409), "", "7"},
        {"500", opened, reply("", 500), "7"},
        {"no HTTP", "?\r\n\r\n", "", "7"},
        {"silence", "", "", "7"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        browse();
        answer(c.toAsk);
        if (!c.toStatus.empty()) moveCount();
        states.clear();
        answer(c.toStatus);
        if (c.toStatus.empty() && !c.toAsk.empty()) states = std::to_string(browser->connectionState());
        world.advance(1h);
        EXPECT_EQ(states, c.end);
        stop();
        EXPECT_EQ(requestLines().back() == "POST /disc-ask-cancel", c.end.empty());
    }
    EXPECT_EQ(phone.log->count("SDRemoteDisc:DiscAgent returned"), 1);
    world.advance(1h);
    EXPECT_EQ(discovery.lookupCount(), 0u);
}

TEST_F(SharePoints, ALocalDiscIsAskedAgainOnlyForNewsAndNoneIsLost) {
    browse();
    moveCount();
    answer(opened);
    moveCount();
    moveCount();
    EXPECT_EQ(requestLines(), (Texts{ask, status}));
    answer(reply("?"));
    answer(undecided);
    setTxtRecord("The.Den", type, record("dkVF=512,dkCC=3"));
    world.advance(1h);
    EXPECT_EQ(requestLines(), (Texts{ask, status, status}));
}

TEST_F(SharePoints, AnotherDomainIsPolledAndConsentEndsWithTheLastVolume) {
    browse("dkVF=0x200", Browser::askServerFirst, "office.example");
    answer(opened);
    world.advance(2s);
    answer(undecided);
    world.advance(10s);  // no request overtakes another
    answer(replyWith(consent));
    world.advance(1h);
    EXPECT_EQ(requestLines(), (Texts{ask, status, status}));

    daemon.run([] {
        SDStatusMonitor::sharedMonitor()->setOptDiscMountPoints({{"The.Den", {"/disc"}}});
        SDStatusMonitor::sharedMonitor()->setOptDiscMountPoints({});
    });
    EXPECT_EQ(states, "66445");
}

TEST_F(SharePoints, TheEndOfASessionsLastUseIsAnnounced) {
    const auto sessions = daemon.run([] { return Program::current().shared<NetAuthSessions>().get(); });
    daemon.run([&] {
        daemon.keep(NotificationCenter::current()->observe(kBrowsingNetAuthSessionDone,
                                                           [this](const Notification&) { states += "done"; }));
        for (const int session : {1, 1, 2}) sessions->netAuthSessionRetain(session);
        for (const int session : {1, 2, 2}) sessions->netAuthSessionRelease(session);
    });
    world.settle();
    EXPECT_EQ(states, "done");
    EXPECT_EQ(std::pair(sessions->netAuthSessionRetainCount(1), sessions->netAuthSessionRetainCount(2)),
              std::pair(1, 0));
    EXPECT_TRUE(phone.log->contains("netAuthSessionRelease failed (no such session)"));
}

}  // namespace
