#pragma once

#include <map>
#include <set>

#include "messaging/parleyd/Request.h"
#include "messaging/parleyd/nimbase/NimbaseEngine.h"

class ListenerRegistry;

// Counts the attachments of a conversation that were purged from the device, and fetches them again in batches, until
// none is left or too many batches have brought nothing. Lives on the main queue.
class PurgedDownloads {
public:
    PurgedDownloads(Chatterhub& hub, ListenerRegistry& listeners, NimbaseEngine& engine)
        : hub_(hub), listeners_(listeners), engine_(engine) {}

    using Texts = std::vector<std::string>;

    void loadUncachedAttachmentCount(Request& request, const Texts& ids, ChatStyle style, const Texts& services,
                                     const std::string& chatID, const std::string& queryID);
    void loadIsDownloadingPurgedAttachments(Request& request, const Texts& ids, ChatStyle style, const Texts& services,
                                            const std::string& chatID, const std::string& queryID);
    void downloadPurgedAttachments(Request& request, const Texts& ids, ChatStyle style, const Texts& services,
                                   const std::string& chatID);

private:
    struct Download {
        Conversation conversation;
        std::string chatID;
        IMMessageContext context;
        std::int64_t retryCount = 0;

        std::string _stringForChatIDs() const;                                 // the key of its conversation
        void log(std::string_view before, std::string_view after = {}) const;  // with the conversation between
    };

    // Tells the caller, and answers it. 0 for one who has gone, or may not ask.
    std::uint64_t answerUncachedCount(const Download& download, const std::string& queryID = {});
    void _downloadPurgedAttachments(const Download& download);
    void batchFinished(Download download, const Texts& transferGUIDs);

    Chatterhub& hub_;
    ListenerRegistry& listeners_;
    NimbaseEngine& engine_;
    std::set<std::string> isCurrentlyDownloadingSet_;
    std::map<std::string, std::uint64_t> downloadingCountDictionary_;  // the last known count of each
};
