/*
 * Runs clients of simulated devices against a simulated etherd in virtual time, and checks how
 * addresses are read, how clients share a line, when they connect again and how lines take turns.
 * The Clients fixture supplies a phone and its program. Its addClient() notes each answer and loss
 * with the milliseconds since that client was added, and the tests compare these texts with what
 * they expect.
 */
#include "platform/ether/Client.h"

#include <gtest/gtest.h>

#include "platform/ether/DirectoryMessages.h"
#include "platform/ether/FrameStream.h"
#include "platform/ether/TypedAddress.h"
#include "platform/queues/Semaphore.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/streams/MemoryStream.h"
#include "tests/neighbourhood/TestNeighbourhood.h"

namespace {

using Texts = std::vector<std::string>;

struct Clients : testing::Test, TestNeighbourhood {
    // Asks for the directory at each connection.
    std::unique_ptr<ether::Client>& addClient(const std::string& name,
                                              ether::ServiceID service = ether::ServiceID::directory) {
        auto& client = program.keep(std::unique_ptr<ether::Client>());
        // began is fixed when the client is added, so each client counts from its own zero: "a
        // lost 300" comes 300 ms after a was added.
        const auto note = [this, name, began = world.engine.now()](const std::string& what) {
            events.push_back(name + " " + what + " " + std::to_string((world.engine.now() - began) / 1ms));
        };
        program.run([&] {
            // The connected handler refers to the slot and not to the client, which does not exist
            // yet. It comes later from the queue, when the slot has been filled.
            client = std::make_unique<ether::Client>(
                service, Program::current().mainQueue,
                ether::Client::Handlers{[&client] { client->send(ether::directory::List{}); },
                                        [note](const ether::Frame&) { note("answered"); },
                                        [note](const Error&) { note("lost"); }});
        });
        world.settle();
        return client;
    }
    bool runs() const { return layout().find(idOf(phone))->running; }

    Texts events;
    // Must stand before program, which is initialised from it.
    TestDevice& phone = addDevice("Phone");
    TestProgram& program = phone.client();
};

TEST(PlainAddress, ReadsOneAsItWasPasted) {
    // U+202A and U+202C are invisible marks of text direction that may surround a copied address.
    // They are dropped, as are the white space and the capitals.
    for (const char* pasted : {"Ann@example.com", " ann@example.com\n", "\u202Aann@example.com\u202C"})
        EXPECT_EQ(ether::plainAddress(pasted), "ann@example.com") << pasted;
    EXPECT_EQ(ether::plainAddress("\u202A+1 (415) 555-0123\u202C"), "+14155550123");
}

TEST(AccountAddress, IsAnEmailAddressOrANumberAsPeopleWriteIt) {
    // The country decides how a national number is read: in DE the first 0 of 030 123456 gives way
    // to +49. A number that begins with + needs no country, and +49 030 123456 loses its extra 0
    // even in US.
    const struct {
        const char *typed, *country, *address;  // or why it is none
    } cases[] = {
        {"Ann@example.com", "US", "ann@example.com"},
        {"030 123456", "DE", "+4930123456"},
        {"+49 030 123456", "US", "+4930123456"},
        {"+1 (415) 555-0123", "", "+14155550123"},
        {"0151 2345678", "US", "\"0151 2345678\" is no number in US; begin with + and its country's code"},
        {"0151", "DE", "\"0151\" is no number in DE; begin with + and its country's code"},
        {"030 123456", "", "\"030 123456\" is neither an e-mail address nor a phone number with its country's code"},
        {"mum", "DE", "\"mum\" is neither an e-mail address nor a phone number"},
        {"+", "US", "\"+\" is neither an e-mail address nor a phone number"},
        {"ann@", "US", "\"ann@\" is neither an e-mail address nor a phone number"},
        {"@example.com", "US", "\"@example.com\" is neither an e-mail address nor a phone number"},
        {"ann lee@example.com", "US", "\"ann lee@example.com\" is neither an e-mail address nor a phone number"},
    };
    for (const auto& [typed, country, address] : cases) {
        const Result<std::string> found = ether::accountAddress(typed, country);
        EXPECT_EQ(found ? *found : found.error().text, address);
    }
}

TEST_F(Clients, ADeviceIsReachedByNumbersAsItsUserWroteThem) {
    *Facts(phone.device)
         .change({{&facts::country, "DE"},
                  {&facts::accountName, "ann@example.com"},
                  {&facts::accountPhones, Array{"030 123456"}},
                  {&facts::phoneNumber, "+49 030 123456"}});
    // The phone's facts reach etherd over its line, which is open only while there is a client.
    addClient("a");
    const ether::DeviceInfo known = layout().find(idOf(phone))->info;
    // The national and the international spelling both come to +4930123456.
    EXPECT_EQ(known.addresses, (Texts{"ann@example.com", "+4930123456"}));
    EXPECT_EQ(known.phoneNumber, "+4930123456");
}

TEST_F(Clients, HaveAChannelEachOnALineThatClosesAfterTheLast) {
    auto &first = addClient("first"), &second = addClient("second");
    // Both at 0, since virtual time stands still while a client connects and is answered.
    EXPECT_EQ(events, (Texts{"first answered 0", "second answered 0"}));
    for (auto* client : {&first, &second}) {
        // Asked before each reset, so the second round shows that the remaining client alone holds
        // the line open.
        EXPECT_TRUE(runs());
        program.run([&] { client->reset(); });
        world.settle();
    }
    EXPECT_FALSE(runs());
}

TEST_F(Clients, WhatACopyHasSaidOfItsDeviceGoesWithIt) {
    TestDevice& own = addDevice("Own", {.account = "kim@example.com"});
    const auto isOn = [&] { return layout().find(idOf(own))->info.bluetooth; };
    TestDevice& copy = startCopy(own);
    // The copy's word counts while it runs, so Bluetooth seems off; once the copy has stopped, the
    // device's own fact shows again.
    copy.setFact(facts::bluetooth, false);
    EXPECT_FALSE(isOn());
    copy.stop();
    EXPECT_TRUE(isOn());
}

TEST_F(Clients, ConnectAgainEverMoreSlowlyAndQuicklyAfterASuccess) {
    addClient("a");
    events.clear();
    // Set before the kill, so that the first attempt to connect again already fails.
    ether.setFailure(posixError(posix::connectionRefused));
    ether.kill();
    world.advance(100s);
    ether.setFailure({});
    world.advance(20s);
    ether.kill();
    world.advance(1s);

    Texts expected;
    // The waits double from 100 ms to 25600 ms and then stay at 30000 ms: 100 + 200 gives 300, 300
    // + 400 gives 700, and 51100 is followed by 81100.
    for (const int at : {0, 100, 300, 700, 1500, 3100, 6300, 12700, 25500, 51100, 81100})
        expected.push_back("a lost " + std::to_string(at));
    // Connections succeed again from 100000 on, but the next attempt is due only at 81100 + 30000.
    // That success resets the wait, so the loss at 120000 is followed by a connection 100 ms
    // later.
    expected.insert(expected.end(), {"a answered 111100", "a lost 120000", "a answered 120100"});
    EXPECT_EQ(events, expected);
}

TEST_F(Clients, ConnectAgainEverMoreSlowlyWhileTheirServiceCannotStart) {
    // With etherd down, a folder takes the place of the database file, so the messages service
    // cannot open it when it next starts.
    ether.kill();
    remove(ether.stateFolder / "messages.sqlite");
    create_directories(ether.stateFolder / "messages.sqlite");
    addClient("a", ether::ServiceID::messages);
    world.advance(2s);
    Texts expected;
    // The same doubling as for a refused connection; the next attempt would come at 3100, after
    // the 2 s are over.
    for (const int at : {0, 100, 300, 700, 1500}) expected.push_back("a lost " + std::to_string(at));
    EXPECT_EQ(events, expected);
}

TEST_F(Clients, WhoeverHasMuchToSayLeavesTheOthersTheirTurn) {
    std::vector<std::shared_ptr<ether::FrameStream>> lines;
    program.run([&] {
        const auto queue = Program::current().makeQueue("service");
        // Held back until all four frames have been sent, so that the order heard comes from
        // taking turns and not from when each was sent.
        queue->suspend();
        for (const auto& [name, frames] : {std::pair("busy", 3), std::pair("other", 1)}) {
            const auto nothing = [](const auto&) {};
            const auto hear = [this, name = name](const ether::Frame&) {
                events.emplace_back(name);
                // Nothing signals this semaphore, so each frame takes up the shared queue for 10
                // ms.
                Semaphore().wait(10ms);
            };
            MemoryWire::Ends ends = MemoryWire::connect(world.engine);
            // The hearing ends share the one held queue, while each sending end gets a queue of
            // its own.
            lines.push_back(ether::FrameStream::open(std::move(ends.first), queue, hear, nothing));
            lines.push_back(
                ether::FrameStream::open(std::move(ends.second), Program::current().makeQueue(name), nothing, nothing));
            // The last stream in lines is the sending end, so the frames arrive at the end that
            // notes them.
            for (int count = 0; count < frames; ++count) lines.back()->send({ether::ServiceID::tap, 1});
        }
        queue->resume();
    });
    world.advance(1s);
    // After one frame the busy line gives way to the other, although two more of its own are
    // waiting.
    EXPECT_EQ(events, (Texts{"busy", "other", "busy", "busy"}));
    // The streams are let go inside the program in which they were opened.
    program.run([&] { lines.clear(); });
}

}  // namespace
