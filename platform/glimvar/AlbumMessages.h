#pragma once

#include "platform/ether/Frame.h"
#include "platform/glimvar/Item.h"

namespace glimvar {

enum class Realm : std::uint8_t { stream, albums };

inline constexpr const char *streamPushTopic = "com.velmar.glimvar.subscription.push",
                            *albumsPushTopic = "com.velmar.groupalbums";
inline constexpr const char* pushPersonKey = "r";

// The keys of the server bag, and of the configuration that the service makes of it. Seconds, but for the quota.
inline constexpr const char *kMSSSCKMaxActiveTimeAfterPush = "pictide-time-after-push",
                            *kMSSSCKMaxActiveTimeAfterLossOfForeground = "pictide-time-after-foreground",
                            *kMSSSCKMaxActiveTimeAfterGlobalResetSync = "pictide-time-after-reset",
                            *quotaKey = "pictide-quota", *quotaRetryKey = "pictide-quota-retry";
inline constexpr std::pair<const char*, double> usualConfiguration[] = {
    {kMSSSCKMaxActiveTimeAfterPush, 60},
    {kMSSSCKMaxActiveTimeAfterLossOfForeground, 600},
    {kMSSSCKMaxActiveTimeAfterGlobalResetSync, 1800},
    {quotaKey, 1000},
    {quotaRetryKey, 86400}};

inline std::string personIDOf(const std::string& account, const std::string& accountID) {
    return account.empty() || accountID.empty() ? account : accountID;
}

// One change that a person wishes for. Done twice, it takes effect once.
struct Deed {
    enum class Verb : std::uint8_t {
        none,
        add,
        remove,
        rename,
        setPublicAccess,
        setMultipleContributors,
        accept,  // these three name an album, or the user's access entry; or else a token does
        leave,
        markAsSpam,
        clearStream,
    };

    Verb verb = Verb::none;
    Item object;  // all of a new one; else its GUID, and what is set
    // An invitation's token is never stored: only its SHA-256, by which it can be refused but not accepted.
    Bytes tokenDigest;
    std::string GUID;  // of one that was queued: by it the service knows a repetition

    static void fields(auto& deed, auto field) {
        field("verb", deed.verb);
        field("object", deed.object);
        field("token-digest", deed.tokenDigest);
        field("GUID", deed.GUID);
    }
};

// How far a device has read its account's changes.
struct Position {
    std::string epoch;  // of the service's file, for the account's addresses
    std::int64_t change = 0;

    bool operator==(const Position&) const = default;
    static void fields(auto& position, auto field) {
        field("epoch", position.epoch);
        field("change", position.change);
    }
};

}  // namespace glimvar

// The messages of ServiceID::albums. A channel has one request open, which waits there until its device is online.
namespace ether::albums {

struct Request {
    static constexpr std::uint8_t number = 1;
    std::uint64_t ticket = 0;
    glimvar::Realm realm{};
    std::string personID;
    bool needsPassword = false;
    Dictionary serverBag;
    std::optional<glimvar::Deed> deed;  // without one it asks for the changes since:
    glimvar::Position position;

    static void fields(auto& request, auto field) {
        field("ticket", request.ticket);
        field("realm", request.realm);
        field("person", request.personID);
        field("needs-password", request.needsPassword);
        field("server-bag", request.serverBag);
        field("deed", request.deed);
        field("position", request.position);
    }
};

struct Answer {
    enum class Outcome : std::uint8_t { done, refused, tryAgain, needsPassword, quotaExceeded };

    static constexpr std::uint8_t number = 2;
    std::uint64_t ticket = 0;
    Outcome outcome = Outcome::done;
    Error error;
    double retrySeconds = 0;             // beyond the quota
    std::vector<glimvar::Item> objects;  // as they are now
    std::vector<std::string> gone;       // deleted, or no longer the asker's to see
    glimvar::Position position;          // in another epoch than that of the request, this page is the first
    bool hasMore = false;
    Dictionary configuration;

    static void fields(auto& answer, auto field) {
        field("ticket", answer.ticket);
        field("outcome", answer.outcome);
        field("error", answer.error);
        field("retry", answer.retrySeconds);
        field("objects", answer.objects);
        field("gone", answer.gone);
        field("position", answer.position);
        field("more", answer.hasMore);
        field("configuration", answer.configuration);
    }
};

}  // namespace ether::albums
