#pragma once

#include <gtest/gtest.h>

#include "Daemon/core/FakeWorkers.h"
#include "Daemon/core/TestConveyd.h"
#include "Daemon/flicket-receive/SDFlicketReceiveManager.h"
#include "vuvidir/SFFlicketTransferObserver.h"

// The fixture for what happens behind the wire: conveyd with its receive manager, a sender that the test plays through
// scripted workers, and an app that observes the transfers. Each step settles the world.
class TestReceiving : public testing::Test {
protected:
    explicit TestReceiving(std::uint64_t seed = 0) : world(seed) {}

    using Texts = std::vector<std::string>;
    using State = SFFlicketTransferState;

    // One connection of a sender.
    struct Incoming {
        std::weak_ptr<FakeWorkers::Receiver> worker;
        std::string identifier;
        Dictionary results;
        Path folder;  // the transfer's own
    };

    void start();  // after the members below are set

    // Each name that has a scheme is a link; any other is a file. The sender is "Desk".
    Incoming ask(const Texts& names, const Dictionary& moreResults = {});
    void report(Incoming& incoming, SFOperationEvent event, const Dictionary& moreResults = {});
    void fail(Incoming& incoming, const Error& error);
    Array arrive(Incoming& incoming);  // the files, and progress; answers the items
    void upload(Incoming& incoming);   // the same, and the end

    void choose(const SFFlicketAction& action);
    void accept();                                                         // chooses the first action that does
    void receive(const Texts& names, const Dictionary& moreResults = {});  // ask, accept, upload
    void dismiss() { choose(last().cancelAction.value()); }
    const SFFlicketTransfer& last() const { return updates.at(updates.size() - 1); }
    Texts offered() const;  // the titles of the last record's possible actions

    static Texts filesIn(const Path& folder);  // at any depth, as sorted relative paths

    std::map<std::string, std::string> contents;  // by file name; any other file holds its name
    std::vector<AppRecord> apps;
    std::vector<HandlerRow> handlers = handlerTable();
    SDFlicketReceiveManager::OtherSources sources;
    AddRows moreRows;  // the scripted workers replace its listener and receiver

    FakeWorkers workers;
    std::vector<SFFlicketTransfer> updates, removals;
    std::weak_ptr<SDFlicketReceiveManager> manager;
    TestWorld world;
    TestDevice& phone = world.addDevice();
    const Path downloads = phone.folder / "Downloads";
    TestProgram* daemon = nullptr;
    TestProgram* app = nullptr;

private:
    SFFlicketTransferObserver* observer_ = nullptr;
};
