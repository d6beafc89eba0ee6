#pragma once

#include "messaging/parleyd/Request.h"
#include "platform/queues/Lifetime.h"
#include "platform/values/Files.h"

struct Chatterstore;
struct IMDChat;
struct IMItem;

// Records the messages that the daemon handles into another store, or plays those of another store as if they arrived;
// one of the two at a time. Nobody else sees the other store. Lives on the main queue; owned by the daemon.
class IMDReplayController {
public:
    explicit IMDReplayController(Chatterhub& hub);
    ~IMDReplayController();

    void startRecordingReplayDatabase(Request&, const std::string& path);
    void endRecordingReplayDatabase(Request&);
    void replayMessagesFromDatabasePath(Request&, const std::string& path);

private:
    bool mayBegin(const Path& database) const;
    bool isOwnFile(const Path& file) const;

    void record(IMItem item, IMDChat chat);

    Result<void> copyDatabase(const Path& database, const Path& copy);
    Result<void> copyFile(const Path& from, const Descriptor& to) const;
    void replayAfterRow(std::int64_t row);
    Result<std::int64_t> replayBatch(std::int64_t afterRow);

    Chatterhub& hub_;
    Subscription copy_;                    // during a replay: its end deletes the files
    std::unique_ptr<Chatterstore> other_;  // during either
    Lifetime lifetime_;
};
