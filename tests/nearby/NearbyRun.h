#pragma once

#include <deque>

#include "platform/testing/Misfortunes.h"
#include "tests/nearby/NearbyWorld.h"
#include "vuvidir/SFNearbyClient.h"

// What one seed's world has done and seen. It outlives the world, whose callbacks write to it.
struct NearbyLedger {
    // A discovery, a service or a session.
    struct Client {
        std::size_t device;
        SFNearbyClient* object;  // kept by the device's app
        Error failure;
        int activations = 0, invalidations = 0;
        bool invalidated = false;
        std::set<Uuid> found;
        std::set<std::uint64_t> sessions;  // of a service
    };
    // A send or a request.
    struct Errand {
        std::string kind;
        std::function<bool()> mustEnd;  // not once its client is invalidated, or its conveyd has died
        std::vector<Error> ends;
        Bytes payload;  // of a frame; begins with the errand's number
        int arrivals = 0;
    };

    std::deque<Client> clients;
    std::deque<Errand> errands;
    std::map<std::string, std::size_t> lastArrived;  // by way, sender and receiver
};

// One seed's world. Counts the ends that it reaches.
class NearbyRun : NearbyLedger, NearbyWorld {
public:
    NearbyRun(std::uint64_t seed, std::map<std::string, int>& reached);

    void play();

private:
    void listenToFrames(std::size_t device);
    void arrived(const std::string& route, const Bytes& payload);

    void step();
    template <class T>
    Client& addClient(std::size_t device);
    template <class T>
    Client* pickClient();
    void replaceDeadApps();
    void heard(Client& client, const std::string& what);
    SFNearbyClient::Completion activation(Client& client, const std::string& kind);
    void invalidate(Client& client);
    void startDiscovery(std::size_t device);
    void startService(std::size_t device);
    Client& startSession(std::size_t device, std::size_t peer);
    void sendOnSession(Client& client);

    SFNearbyClient::Completion endOf(Errand& errand);
    void sendFrame(std::size_t device, std::size_t peer);
    void disturb(std::size_t device, std::size_t peer);

    void mend();
    std::set<std::string> afterwards();
    void offerServicesEverywhere();
    std::ptrdiff_t callersOf(const Uuid& device) const;  // with a session to one of its services
    std::ptrdiff_t membersOf(const Uuid& device) const;  // as its services see it
    void endAll();
    void judgeErrands();

    bool oneIn(std::uint64_t count) { return dice_.below(count) == 0; }
    SFBLEDevice bleDevice(std::size_t device) const { return {.identifier = identifiers_[device]}; }

    Random dice_;
    std::map<std::string, int>& reached_;
    std::vector<TestDevice*> devices_;
    std::vector<Uuid> identifiers_;
    std::vector<TestProgram*> apps_;
    bool calm_ = false;  // no handler invalidates any more
    std::optional<Misfortunes> misfortunes_;
};
