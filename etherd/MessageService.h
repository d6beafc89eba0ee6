#pragma once

#include "etherd/Offers.h"
#include "platform/ether/CourierMessages.h"
#include "platform/queues/Timer.h"

namespace etherd {

// Keeps device messages until their receivers have them, and is the one judge of whether that was in time: a receiver
// hands a message to its programs only after the release, and the sender's report is stored with that decision.
//
// A message to a person is one letter without a receiver, which is reported once the sender is online, and a copy for
// each of the person's devices, which from then on waits without a limit. Until one of them has had it, it also goes to
// those that become the person's later, and waits for them when all others are forgotten. The telephone network carries
// its messages in the same way, from and to the numbers that the directory has registered.
class MessageService final : public Service {
public:
    static constexpr ServiceID id = ServiceID::messages;

    static Result<std::unique_ptr<Service>> open(Neighbourhood& neighbourhood);
    MessageService(Neighbourhood& neighbourhood, std::unique_ptr<ether::Spool> spool);

    void received(Caller& caller, const Frame& frame) override;
    void left(Caller& caller) override;
    void caughtUp(Caller&) override { offers_.proceed(); }
    void layoutChanged() override { review(); }
    void forget(const DeviceID& device) override;

    std::set<DeviceID> sendersOfWaiting() const;

private:
    using Letter = ether::Letter;
    using Changes = ether::Spool::Changes;

    void recovered();
    void removeForGood(std::set<std::int64_t> serials);
    void resume(Caller& sender, const std::vector<std::string>& keys);
    void submit(Caller& sender, ether::messages::Submit submitted);
    std::optional<ether::Outcome> takeInOrder(const Caller& sender, Letter letter, ByteView payload);
    bool makeRoomInLane(const Letter& letter, std::size_t size, Changes& changes) const;
    bool makeRoomInAll(const DeviceID& sender, std::size_t more, Changes& changes) const;
    std::optional<ether::Outcome> take(Letter letter, ByteView payload);
    std::optional<ether::Outcome> objectionTo(const Letter& letter) const;
    bool isSenderOnline(const Letter& letter) const;
    std::vector<Letter> copiesOf(const Letter& letter) const;
    void settle(const DeviceID& sender, const std::vector<std::string>& keys);
    std::string inject(const ether::messages::Inject& injected);
    void lookUp(Caller& caller, const std::vector<std::string>& addresses) const;

    void attach(Caller& receiver, const std::vector<ether::messages::Release>& held);
    void judge(Caller& receiver, const ether::messages::Stored& stored);
    void claim(const Letter& had, Changes& changes) const;
    void letGo(const DeviceID& receiver, const std::vector<ether::messages::Release>& releases);
    void refused(Caller& receiver, const ether::messages::NoRoom& noRoom);

    std::map<std::string, std::set<DeviceID>> devicesByAddress() const;
    void adoptEarlierStore();
    void forwardToHolders();
    void forwardToNewDevices();
    void review();
    void reconsider(const Letter& letter, Changes& changes);
    void expire();
    void end(const Letter& letter, ether::Outcome outcome, Changes& changes) const;
    void report(const Letter& letter, ether::Outcome outcome, Changes& changes) const;
    bool apply(Changes changes, ether::Spool::Writing writing = ether::Spool::Writing::now);
    Date now() const { return neighbourhood_.queue->engine.wallTime(); }

    Neighbourhood& neighbourhood_;
    const std::unique_ptr<ether::Spool> spool_;
    Offers offers_;
    std::map<std::uint64_t, Caller*> senders_;
    // By the sender's channel: until when a lane is closed, unless it resumes before. One without a name stands for
    // all.
    std::map<std::uint64_t, std::map<std::string, Instant>> closed_;
    std::set<std::int64_t> unremoved_;
    std::map<std::string, std::set<DeviceID>> devices_;  // by address, when all was last forwarded
    Timer expiry_;
};

}  // namespace etherd
