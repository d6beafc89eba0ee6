/*
 * Counts a conversation's purged attachments for a listener and downloads them batch by batch. A
 * download is a loop through the engine: _downloadPurgedAttachments asks for a batch, and
 * batchFinished counts again, compares with the previous count and either asks for the next batch
 * or ends. The Download value travels along this loop with its retry count, while the set and the
 * map, both keyed by _stringForChatIDs, hold what is running and its last count. The count must be
 * stored before the first batch is asked for, because batchFinished measures progress against it.
 */
#include "messaging/parleyd/nimbase/PurgedDownloads.h"

#include "messaging/parleyd/ListenerRegistry.h"
#include "messaging/parleyd/standins/NimbaseSettings.h"
#include "platform/chatter/Chatterhub.h"
#include "platform/qdn/QDNServerBag.h"
#include "platform/values/Text.h"

namespace {

constexpr Log purged_log{"History"};
constexpr Capabilities mayCountPurged = kCHBListenerCapChats | kCHBListenerCapMessageHistory;

void logEmptyConversation(const Conversation& conversation) {
    purged_log.info(" No IDs: %@ or serviceNames: %{public}@, empty results being returned",
                    join(conversation.ids, ", "), join(conversation.services, ", "));
}

bool _shouldContinueDownloadingPurgedAttachments(std::int64_t retryCount) {
    const Value bagValue = QDNServerBag::sharedInstanceForBagType(1).objectForKey(
        "nimbase-client-download-purged-attachments-max-retry-count");
    // A missing, zero or negative value from the server bag gives 5. With 5, a retry count of 4
    // still allows another batch and 5 does not.
    const std::int64_t wanted = bagValue.to<std::int64_t>().value_or(0), retriesMax = wanted > 0 ? wanted : 5;
    if (retryCount >= retriesMax)
        nimbase_log.info("Cannot continue downloading purged attachments because reach max retry count of %@",
                         retriesMax);
    return retryCount < retriesMax;
}

}  // namespace

// For the ids a and b and the service S this gives "a:", "b:" and "S", each followed by a newline.
// Style and chat ID are not part of the key, but the order of the ids is: b before a makes a
// different key.
std::string PurgedDownloads::Download::_stringForChatIDs() const {
    return join(conversation.ids, ":\n") + ":\n" + join(conversation.services, "\n") + "\n";
}

void PurgedDownloads::Download::log(std::string_view before, std::string_view after) const {
    nimbase_log.info("%{public}s for chatIdentifiers %@ style %@ services %{public}@ chat guid %@%{public}s", before,
                     join(conversation.ids, ", "), conversation.style, join(conversation.services, ", "), chatID,
                     after);
}

void PurgedDownloads::loadUncachedAttachmentCount(Request& request, const Texts& ids, ChatStyle style,
                                                  const Texts& services, const std::string& chatID,
                                                  const std::string& queryID) {
    // The count goes out twice, as the result of the request and in the message that
    // answerUncachedCount sends to the caller.
    request.results = {answerUncachedCount({{ids, style, services}, chatID, request.context}, queryID)};
}

// The listener is looked up anew at each call, so one that disconnects during a download yields 0,
// which batchFinished takes as the end of the work. An empty conversation, a service without a
// database or disabled syncing also gives 0, but then the caller is still sent that answer.
std::uint64_t PurgedDownloads::answerUncachedCount(const Download& download, const std::string& queryID) {
    const Listener* caller = listeners_.listenerForContext(download.context, mayCountPurged);
    if (!caller) return 0;
    const Conversation& conversation = download.conversation;
    purged_log.info(
        "Request from %{public}@ to load uncached media attachment count with chat ID: %@  service: %{public}@",
        caller->ID, join(conversation.ids, ", "), join(conversation.services, ", "));
    std::uint64_t count = 0;
    if (conversation.empty())
        logEmptyConversation(conversation);
    else if (hub_.services.anySupportsDatabase(conversation.services) && nimbaseSyncingEnabled())
        count = engine_.purgedAttachmentsCount(conversation);
    else
        purged_log.info(" Service does not support a database OR QOC disabled, empty results being returned");
    hub_.daemon.broadcasterWithID(caller->ID, download.context)
        .send("uncachedAttachmentCountQuery:chatID:services:finishedWithResult:", queryID, download.chatID,
              conversation.services, count);
    return count;
}

void PurgedDownloads::loadIsDownloadingPurgedAttachments(Request& request, const Texts& ids, ChatStyle style,
                                                         const Texts& services, const std::string& chatID,
                                                         const std::string& queryID) {
    purged_log.info(
        "Request from %{public}@ to check if downloading purged assets with chat ID: %@  service: %{public}@",
        request.listenerID, join(ids, ", "), join(services, ", "));
    // Only the conversation matters for the key, so the chat ID and the context stay unset here.
    const Download download{{ids, style, services}};
    if (download.conversation.empty()) logEmptyConversation(download.conversation);
    // The answer comes from the set alone; neither the engine nor the store is asked.
    const bool isDownloading =
        !download.conversation.empty() && isCurrentlyDownloadingSet_.contains(download._stringForChatIDs());
    request.caller().send("isDownloadingQuery:chatID:services:finishedWithResult:", queryID, chatID, services,
                          isDownloading);
}

void PurgedDownloads::downloadPurgedAttachments(Request& request, const Texts& ids, ChatStyle style,
                                                const Texts& services, const std::string& chatID) {
    const Download download{{ids, style, services}, chatID, request.context};
    download.log("Request to download attachments");
    // Counting comes before the check for an empty conversation, so that the caller gets its
    // answer of 0 even when no download follows.
    const std::uint64_t count = answerUncachedCount(download);
    if (download.conversation.empty()) return;
    nimbase_log.info("Purged count starts at %@ for key %@", count, download._stringForChatIDs());
    // This is the starting point for the first comparison in batchFinished. A count of 0 does not
    // prevent the first batch; the loop then ends after it.
    downloadingCountDictionary_[download._stringForChatIDs()] = count;
    _downloadPurgedAttachments(download);
}

void PurgedDownloads::_downloadPurgedAttachments(const Download& download) {
    download.log("Request to download attachments");
    isCurrentlyDownloadingSet_.insert(download._stringForChatIDs());
    // The download is bound by value, since the caller's object may be gone when the engine
    // answers.
    engine_.downloadAttachmentAssets(download.conversation,
                                     std::bind_front(&PurgedDownloads::batchFinished, this, download));
}

// Takes its own copy of the download, so that the raised retry count can be handed to the next
// round.
void PurgedDownloads::batchFinished(Download download, const Texts& transferGUIDs) {
    nimbase_log.info("Finished downloading attachment batch.");
    const std::string key = download._stringForChatIDs();
    // The count is initialized first and then swapped into the map, which gives back the previous
    // one. If 12 stays 12, the retry count rises by one; if 12 becomes 7, it keeps its value and
    // is not set back to 0, so fruitless batches add up over the whole download.
    const std::uint64_t count = answerUncachedCount(download),
                        before = std::exchange(downloadingCountDictionary_[key], count);
    if (count == before) {
        ++download.retryCount;
        nimbase_log.info("Purged count did not change and is still %@, changing retry count from %@ to %@ for key %@",
                         count, download.retryCount - 1, download.retryCount, key);
    } else {
        nimbase_log.info("Purged count changed from %@ to %@ for key %@", before, count, key);
    }
    const Texts& ids = download.conversation.ids;
    hub_.daemon.broadcasterWithMessageContext().send(
        "downloadedPurgedAssetBatchForChatIDs:completedTransferGUIDs:", ids, transferGUIDs);

    // The retry limit is only looked up while something is left to fetch.
    if (count != 0 && _shouldContinueDownloadingPurgedAttachments(download.retryCount)) {
        download.log("Detected more purged attachments, downloading next batch", ".");
        return _downloadPurgedAttachments(download);
    }
    // A count other than 0 gets here only when the retries are used up; the download then ends in
    // the same way as a complete one.
    if (count != 0)
        download.log(
            formatText(
                "Detected more purged attachments but not downloading next batch because reached max retry count %@",
                download.retryCount),
            ".");
    nimbase_log.info("No more attachments to download, downloading completed for chatIDs: %@", join(ids, ", "));
    // Both entries go before the final message, so a listener that reacts by asking whether a
    // download is running is told no.
    isCurrentlyDownloadingSet_.erase(key);
    downloadingCountDictionary_.erase(key);
    hub_.daemon.broadcasterWithMessageContext().send("finishedDownloadingPurgedAssetsForChatIDs:", ids);
}
