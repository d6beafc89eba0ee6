#pragma once

#include <deque>
#include <map>
#include <set>

#include "platform/chatter/AgentRequest.h"
#include "platform/chatter/IMDChat.h"
#include "platform/chatter/transfers/Packing.h"
#include "platform/qdn/QDNAddressQuery.h"
#include "platform/queues/Backoff.h"
#include "platform/queues/Timer.h"

class Chatterhub;
class MessageSession;

// Hands a session's unsent rows to the neighbourhood, and marks each as sent once that has it for every address. Of one
// chat only one is under way at a time, so that none overtakes one that has to be tried again. All that it knows can be
// had from the store again. Lives on the main queue; owned by its session.
class Outbox {
public:
    Outbox(Chatterhub& hub, MessageSession& session);

    void add(const IMItem& stored, const IMDChat& chat);
    void proceed();  // with whatever waits, if the session is logged in
    void reload();
    void withdraw(const IMItem& stored);
    void withdrawDeleted();

    // A message for one address, as QDN knows it. Whoever gets it twice takes it once.
    struct Posting {
        std::string guid, address;

        std::string identifier() const { return guid + "\n" + address; }
        static Posting withIdentifier(std::string_view identifier);
    };
    // QDN's report, also of an earlier life. False: that message is not under way.
    bool reported(const Posting& posting, const Error& error);

private:
    struct Flight {
        IMItem item;
        IMDChat chat;
        std::vector<std::string> due;  // addresses that it is still to be posted to
        std::set<std::string> unreported;
        std::set<std::string> leftOut;  // addresses that nobody has
        SendError error = SendError::none;
        std::unique_ptr<QDNAddressQuery> query;
        std::unique_ptr<Packing> packing;
        Parcels parcels;  // none until all its files are ready
        std::unique_ptr<AgentRequest> routing;
        bool mayFallBack = true;
    };
    struct Lane {
        std::deque<std::string> waiting;
        std::optional<Flight> flight;
    };

    Result<void> load();
    std::map<std::string, Lane>::iterator laneWithFlightOf(const std::string& guid);
    void advance(const std::string& chatGUID);
    Result<void> begin(Lane& lane);
    void askWhoIsThere(Flight& flight);
    void leaveOut(Flight& flight, const std::string& address);
    void postDue(Flight& flight);
    void pack(Flight& flight);
    void noteFailure(Flight& flight, const std::string& address, const Error& error);
    bool isStillUnsent(const IMItem& item) const;
    bool waitsForRoute(Flight& flight);
    Result<void> finish(const Flight& flight);
    void tryAgainLater();

    Chatterhub& hub_;
    MessageSession& session_;
    bool loaded_ = false;
    std::map<std::string, Lane> lanes_;  // by the chat's GUID
    Timer retry_;
    Backoff packingRetry_;
};
