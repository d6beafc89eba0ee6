#pragma once

#include "vuvidir/nearby/Session.h"

namespace nearby {

// The services and sessions of one device or thing, with the connections that carry them. Lives on its queue.
class Sessions {
public:
    // Is to call Session::accept(), or to answer why not.
    using Called = std::function<Result<void>(const std::shared_ptr<Session>&, const Dictionary& request)>;

    Sessions(std::shared_ptr<Queue> queue, Connections::Options options, SessionHost host);

    Result<Subscription> addService(const std::string& identifier, Called called);  // kSFStatusInUse
    std::shared_ptr<Session> makeSession(const Uuid& peer);                         // for Session::open()
    // The count outlasts the service's owner, whom a peer can make start anew by flooding it.
    std::shared_ptr<PinJudge::Tries> pinTriesOf(const std::string& service);
    std::string state() const;

    const std::shared_ptr<Queue> queue;
    const SessionHost host;
    Connections connections;  // the sessions are its clients from 1 on

private:
    friend class Session;

    std::shared_ptr<Session> add(const Session::Address& address);
    void forget(const Session::Address& address) { sessions_.erase(address); }
    void forEachWith(const Uuid& peer, const std::function<void(Session&)>& visit);

    void received(const Uuid& peer, TlsRole role, ByteView payload);
    void called(const Session::Address& address, const Dictionary& request);
    void sendStep(const Session::Address& address, Connections::Client client, Step step, ByteView body,
                  Connections::Completion done = {});

    std::map<std::string, Called> services_;
    std::map<std::string, std::shared_ptr<PinJudge::Tries>> pinTries_;
    std::map<Session::Address, std::shared_ptr<Session>> sessions_;
    std::uint64_t lastSessionID_;
    std::uint32_t lastNumber_ = 0;
    Subscription linkChanges_;
    Lifetime lifetime_;
};

}  // namespace nearby
