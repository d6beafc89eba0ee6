#pragma once

#include "Daemon/flicket/peers/PeerProber.h"
#include "platform/contacts/Contact.h"
#include "platform/dnssd/MemoryDiscovery.h"
#include "platform/mounts/MemoryMountTable.h"
#include "platform/net/MemoryNetwork.h"
#include "platform/testing/TestWorld.h"
#include "tests/neighbourhood/MemoryEther.h"

// For tests: a phone on a memory network, among receivers and accounts that the test makes up.
class TestPeers {
public:
    // What an account's device shows to prove who it is.
    struct Credentials {
        Bytes record;
        CertificateChain chain;
    };

    struct Receiver {
        std::string computerName = {}, model = {};
        Credentials credentials = {};
        std::string flags = "487";
        Error failure = {};  // of the probe
    };

    explicit TestPeers(std::uint64_t seed = 0);
    ~TestPeers();

    static std::string hexHashOf(std::string_view address);
    // The account's identifier is "id-" and the address.
    Credentials credentialsOf(const std::string& address, const std::vector<std::string>& furtherAddresses = {}) const;
    SigningIdentity identityOf(const std::string& address) const;  // with a new key each time
    void signIn(const std::string& address);
    void saveContact(const Contact& contact);
    void failIdentitiesFromChains();
    void leaveRecordsUnread();  // whoever waits for one gives up after 10 s
    int accountLookups() const;

    void publish(const ServiceInstance& service, const TxtRecord& txt = {}, unsigned interface = allInterfaces);
    void setTxtRecord(const std::string& name, const std::string& type, const TxtRecord& txt);
    void withdraw(const std::string& name, const std::string& type = "_flicket._tcp.");
    void addReceiver(const std::string& name, Receiver receiver);

    std::map<std::string, Receiver> receivers;  // how they answer a probe, by real name
    std::vector<std::string> probed;

    TestWorld world;
    MemoryNetwork network{world.engine};
    MemoryDiscovery discovery;
    MemoryEther ether{world};
    const std::shared_ptr<MemoryDiscovery::Host> phoneDiscovery = discovery.host("phone");
    const std::shared_ptr<MemoryMountTable> mounts = std::make_shared<MemoryMountTable>();
    TestDevice& phone = world.addDevice("phone");

private:
    struct Accounts;
    struct Prober;

    const std::shared_ptr<Accounts> accounts_;
    TestDevice& others_ = world.addDevice("others");
    std::map<std::pair<std::string, std::string>, std::unique_ptr<Publication>> publications_;
};
