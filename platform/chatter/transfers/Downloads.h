#pragma once

#include <map>
#include <set>

#include "platform/chatter/transfers/Parcel.h"
#include "platform/queues/Backoff.h"
#include "platform/queues/Lifetime.h"

class Chatterhub;

// Brings the files of received messages: has each downloaded, validated and its preview made, and only then calls it
// finished. All that it knows can be had from the store again. Lives on the main queue.
class Downloads {
public:
    explicit Downloads(Chatterhub& hub);

    // Inside the transaction that stores the message, and before it is stored: makes its attachments, under GUIDs and
    // in folders of our own naming, and writes the files that have come with it.
    Result<void> unpack(const Parcels& parcels, IMItem& message, std::vector<IMFileTransfer>& made);
    void unpacked(const std::vector<IMFileTransfer>& made, const Error& failure);  // after that transaction

    void proceed();   // with those that wait for their turn
    void tryAgain();  // also with those that have lacked a network or room

private:
    Result<IMFileTransfer> keep(const Parcel& parcel, MessageTime date, std::vector<IMFileTransfer>& made);
    bool hasOwnFolder(const IMFileTransfer& transfer) const;
    void removeFiles(const IMFileTransfer& transfer) const;
    void begin(const IMFileTransfer& transfer, std::int64_t& room);
    void downloaded(const IMFileTransfer& transfer, const Error& error);
    void inspect(const IMFileTransfer& transfer);
    void end(const IMFileTransfer& transfer, const Result<Dictionary>& outcome);
    void rest(const std::string& guid);

    Chatterhub& hub_;
    std::map<std::string, Subscription> running_;  // by GUID
    std::set<std::string> resting_;
    Backoff retry_;
};
