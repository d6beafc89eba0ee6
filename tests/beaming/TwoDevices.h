#pragma once

#include "platform/archive/TestArchives.h"
#include "platform/contacts/ContactStore.h"
#include "platform/dnssd/MemoryDiscovery.h"
#include "platform/net/MemoryNetwork.h"
#include "platform/testing/TestWorld.h"
#include "tests/neighbourhood/MemoryEther.h"

// What is beamed, or what has arrived.
struct Items {
    testArchives::Tree files;
    std::vector<std::string> links;

    bool operator==(const Items&) const = default;
};

class TwoDevices;

// A device with the whole of conveyd. Used from the test's body.
class BeamingDevice {
public:
    BeamingDevice(TwoDevices& both, const std::string& name);

    void saveContact(const Contact& contact, ContactStore::Blocked blocked = ContactStore::Blocked::no);
    void start(std::string_view discoverableMode);
    TestProgram& daemon() const { return *daemon_; }

    Items arrived() const;  // what lies in Downloads, and the web links that were opened
    // What the daemon has taken for a transfer and not given back, in words. A connected app counts as a transaction.
    std::vector<std::string> stillHeld() const;

    TestDevice& device;
    const Path documents = device.folder / "Documents";

private:
    const Path downloads_ = device.folder / "Downloads";
    const std::shared_ptr<std::vector<std::string>> openedLinks_ = std::make_shared<std::vector<std::string>>();
    TestProgram* daemon_ = nullptr;
    int idleTransactions_ = 0;
};

// Desk and Sofa, next to each other in one TestWorld.
class TwoDevices {
public:
    enum class Profile {
        computer,  // the server is always up, on any interface
        handheld,  // the server is woken over the radio, on the peer-to-peer link
    };

    explicit TwoDevices(Profile profile, std::uint64_t seed = 0) : profile(profile), world(seed) {}

    const Profile profile;
    TestWorld world;
    MemoryNetwork network{world.engine};
    MemoryDiscovery discovery;
    MemoryEther ether{world};
    BeamingDevice desk{*this, "Desk"}, sofa{*this, "Sofa"};
};
