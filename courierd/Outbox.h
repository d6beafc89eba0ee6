#pragma once

#include "courierd/Mailroom.h"
#include "platform/qdn/CourierProtocol.h"
#include "platform/queues/Backoff.h"

namespace courierd {

// Keeps what the device sends until its outcome is known, hands it to the neighbourhood in order, and turns outcomes
// and receipts into letters for the programs.
class Outbox {
public:
    explicit Outbox(Mailroom& mailroom);

    bool post(const qdn::Posting& posting);  // false: the disk has not taken it
    bool giveUp(const std::string& key);     // no report and no receipt follow
    void addReceiptFor(const ether::Letter& given, ether::Spool::Changes& changes) const;
    bool receiptCame(const ether::Envelope& receipt);
    bool failWhere(ether::Outcome outcome, const std::function<bool(const ether::Letter&)>& matches);

    void proceed();     // after each change of the spool
    void beginAgain();  // asks the neighbourhood for all outcomes that may have been missed

private:
    enum class Line { connecting, resumed, lost };

    void resume();
    void heard(const ether::Frame& frame);
    void lost();
    void submit(const ether::Letter& letter);
    void expire();
    void settle();
    const ether::Letter* find(const std::string& key) const;
    void end(const ether::Letter& letter, ether::Outcome outcome, ether::Spool::Changes& changes) const;
    void addNotice(const ether::Letter& letter, ether::Envelope::Kind kind, ether::Outcome outcome,
                   ether::Spool::Changes& changes) const;
    void keep(ether::Letter letter, ether::Spool::Changes& changes) const;
    bool commitAndSettle(ether::Spool::Changes changes);

    Mailroom& mailroom_;
    ether::Spool& spool_;
    Line line_ = Line::connecting;
    std::int64_t lookedUpTo_ = 0;
    std::int64_t neverSubmittedAbove_;
    std::set<std::string> known_;       // to the neighbourhood, from an earlier line
    std::set<std::string> turnedAway_;  // by the neighbourhood, which had no room
    bool awaitsReading_ = false;
    std::vector<std::string> unsettled_;
    Timer expiry_, settling_;
    Backoff submittingAgain_;
    ether::Client neighbourhood_;
};

}  // namespace courierd
