#pragma once

#include "courierd/Mailroom.h"
#include "platform/kondu/Connection.h"
#include "platform/qdn/CourierProtocol.h"
#include "platform/queues/Timer.h"

namespace courierd {

// Hands what has arrived to the programs. A topic is served by the first connected program that wants it; a report or
// a receipt goes to the program that has claimed its send, if that is still there. What a program leaves unfinished is
// handed out again, and a message that nobody is there for wakes the topic's program.
class Handout {
public:
    using ProgramNumber = std::uint64_t;

    explicit Handout(Mailroom& mailroom);

    // Nothing is handed out until each program has greeted: it may have finished what another would be given.
    ProgramNumber add(const std::shared_ptr<kondu::Connection>& connection);
    // When all is read that other connections of the same program have brought so far: what an earlier life has sent
    // goes first.
    void resumeAfterEarlierLives(ProgramNumber program, const std::shared_ptr<kondu::Connection>& connection);
    void greeted(ProgramNumber program, const std::vector<std::string>& claimed);
    void serve(ProgramNumber program, std::set<std::string> topics);
    void claim(ProgramNumber program, const std::string& key);
    void forget(ProgramNumber program, const qdn::Deed& deed);  // once the spool has followed the deed
    void remove(ProgramNumber program);

    void arrived(const ether::Letter& letter);
    bool isGiven(const ether::Letter& letter) const;
    void proceed();  // after each change of the spool

private:
    using Name = std::pair<ether::DeviceID, std::string>;

    struct Given {
        std::string topic, about;
        std::size_t size;
    };

    struct Taker {
        kondu::Peer peer;
        std::shared_ptr<qdn::CourierMessagesClient> client;
        bool greeted = false;
        std::set<std::string> topics, claims;
        std::map<Name, Given> given;
        std::map<std::string, ether::Spool::Load> unfinished;  // by topic
    };

    Taker* serverOf(const std::string& topic);
    Taker* claimantOf(const std::string& key);
    const ether::Letter* nextFor(const Taker& taker);
    void give(Taker& taker, const ether::Letter& letter);
    std::optional<Given> takeBack(Taker& taker, const Name& name);
    void leaveWaiting(const ether::Letter& letter);
    void leaveUnservedWaiting(const kondu::Peer& former);
    void publishBacklogs();

    ether::Spool& spool_;
    ProgramNumber lastProgram_ = 0;
    std::map<ProgramNumber, Taker> takers_;
    std::map<std::string, std::set<std::int64_t>> ready_;  // serials by topic; their letters may have gone
    std::set<std::string> toWake_;
    bool hasBacklog_ = true;
    Timer backlogs_;
};

}  // namespace courierd
