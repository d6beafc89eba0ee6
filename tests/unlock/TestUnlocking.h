#pragma once

#include <deque>

#include "Daemon/core/CoreRegistry.h"
#include "platform/records/Record.h"
#include "tests/neighbourhood/TestNeighbourhood.h"
#include "vuvidir/SFUnlockProtocols.h"

// What a client has been answered so far.
struct UnlockAnswer {
    int count = 0;
    bool flag = false;
    std::optional<SFUnlockState> state;
    Error error;
};
using UnlockAnswerRef = std::shared_ptr<const UnlockAnswer>;

// A device with a passcode, its conveyd, and its user. Used from the test's body; each call settles the world.
class UnlockingDevice {
public:
    // conveyd gets the key store, paired unlock, and these rows.
    UnlockingDevice(TestDevice& device, std::vector<AddRows> moreRows);

    void setPasscode(const std::string& text);
    void becomeNew();  // as a device that never had a passcode, whose key bag is open but not disabled
    void lock();
    void unlock();
    bool isLocked() const;  // its key bag

    // Hands the request a new unlock manager, on the main queue of a client with the right.
    void request(const std::function<void(SFUnlockProtocol&)>& send);
    UnlockAnswerRef enable() { return enable(passcode); }
    UnlockAnswerRef enable(const std::string& typed);
    UnlockAnswerRef disable();
    UnlockAnswerRef stash();
    UnlockAnswerRef askState();
    bool saysOn();  // without asking the other side

    // As `kill -STOP` and `kill -CONT`, as far as messages go.
    void stopHearing();
    void hearAgain();

    int openKeyStoreSessions();
    int escrowRecords() const;
    int escrowSecrets();
    Path keyFile() const;  // of the newest pairing

    TestDevice& device;
    TestProgram& daemon;
    TestProgram& client;
    std::string passcode;

private:
    UnlockAnswerRef askForFlag(const std::function<void(SFUnlockProtocol&, SFUnlockProtocol::FlagReply)>& send);
};

// The fixture for unlocking. Link `unlock_testing`.
//
//     struct Unlocking : testing::Test, TestUnlocking {
//         UnlockingDevice &phone = add("Phone", {"phone"}), &watch = add("Watch", {"watch"});
//     };
//     pair(phone.device, watch.device);
class TestUnlocking : public TestNeighbourhood {
public:
    struct Message {
        std::string from;
        int type;
        Bytes payload;
    };

    explicit TestUnlocking(std::uint64_t seed = 0);

    UnlockingDevice& add(const std::string& name, const Profile& profile, std::vector<AddRows> moreRows = {});

    // The messages of paired unlock that were carried since the last call of either.
    std::vector<Message> takeMessages();
    std::vector<int> takeTypes();
    // As `air send`. It is not among the messages above.
    void inject(const UnlockingDevice& from, const UnlockingDevice& to, int type, const Bytes& payload);

private:
    const std::shared_ptr<std::vector<Message>> carried_ = std::make_shared<std::vector<Message>>();
    TestProgram& onlooker_;
    std::deque<UnlockingDevice> devices_;
};
