#pragma once

#include "messaging/parleyd/Request.h"
#include "platform/chatter/IMDChat.h"

// What serves the rows of the table of requests. Each topic has its file.

using Texts = std::vector<std::string>;
using Echo = std::optional<std::string>;  // a query's or a chat's ID, which the answer repeats as it came

// ForwardingRequests

// To the session of the account that the request names, as the call of that name. By default that is the request's name
// without its "account:".
RequestHandler forward(std::string_view operation = {});
void forwardToQuillet(Request&);  // to any session of the service, as it came
void sendMappingPacket(Request&, const std::string& packet, const std::string& handle, const std::string& accountID);
void sendSticker(Request&, const std::string& path, const std::string& chatGUID, std::uint64_t fromBottom,
                 const std::string& x, const std::string& y, const std::string& scale, const std::string& balloonWidth);
void warnOfRefusal(const Request&, Capabilities needs);

// AccountRequests

void autoLoginActiveAccountsIfNecessary(Request&);
void loginAllAccounts(Request&);
void logoutAllAccounts(Request&);
void changeMyStatus(Request&, const Value& status, const std::optional<std::string>& accountID);
void addAccount(Request&, const std::string& accountID, const Dictionary& defaults, const std::string& serviceName);
void removeAccount(Request&, const std::string& accountID);
void activateAccounts(Request&, const Texts& accountIDs);
void deactivateAccounts(Request&, const Texts& accountIDs);
void writeAccount(Request&, const std::string& accountID, const Dictionary& defaults);
void requestBuddyPicturesAndProperties(Request&, const std::string& accountID);

// ChatRequests

void removeChat(Request&, const std::string& guid);
void updateDisplayName(Request&, const std::string& guid, const std::string& name);
void updateIsFiltered(Request&, const std::string& guid, bool isFiltered);
void updateChatProperties(Request&, const std::string& guid, const Dictionary& properties);
void updateLastAddressHandle(Request&, const std::string& guid, const std::string& handle);
void updateLastAddressedSIMID(Request&, const std::string& guid, const std::string& simID);
void silenceChat(Request&, const std::string& guid, const std::optional<Date>& until);
void loadChatWithChatIdentifier(Request&, const std::string& identifier);
void logRefusedChatLoad(const Request&, Capabilities needs);
void loadChatsWithChatID(Request&, const std::string& chatID);
void requestLastMessagesForChats(Request&);
void logRefusedLastMessages(const Request&, Capabilities needs);
void requestPendingMessages(Request&);
void initiateContactBasedChatMerge(Request&, bool);
void simulateMessageReceive(Request&, const std::string& content, const std::string& service, const Texts& handles,
                            const std::string& sender);
void debugUpdateGroupParticipantversion(Request&, std::uint64_t version, const std::string& identifier);

// StoreRequests

void storeItem(Request&, const std::optional<IMItem>& item, const std::string& chatGUID);
void updateMessage(Request&, const IMItem& message);
void markMessageAsCorrupt(Request&, const std::string& guid, bool corrupt);
void updateUnformattedID(Request&, const std::string& unformatted, const std::string& buddyID,
                         const std::string& service);
void preWarm(Request&);
void requestQOSClassWhileServicingRequests(Request&, const Echo& requestID);
void sendNotificationMessage(Request&, const std::string& uniqueID, std::int64_t command);

// MarkRequests

void markReadForIDs(Request&, const Texts& ids, ChatStyle style, const Texts& services, const Array& messages,
                    std::uint64_t clientUnreadCount);
void markReadForMessageGUID(Request&, const std::string& guid);
void markReadFromOrigin(Request&, const std::string& guid, std::int64_t callerOrigin);
void markPlayedForIDs(Request&, const Texts& ids, ChatStyle style, const Texts& services, const IMItem& message);
void markPlayedForMessageGUID(Request&, const std::string& guid);
void markPlayedExpressiveSend(Request&, const Texts& ids, ChatStyle style, const Texts& services,
                              const IMItem& message);
void markSavedForIDs(Request&, const Texts& ids, ChatStyle style, const Texts& services, const IMItem& message);
void markSavedForMessageGUID(Request&, const std::string& guid);
void markHasHadSuccessfulQuery(Request&, const Texts& ids, ChatStyle style, const Texts& services);
void requestOneTimeCodeStatus(Request&);
void consumeCode(Request&, const std::string& guid);
void simulateOneTimeCodeArriving(Request&, const Value& code);

// HistoryRequests

void loadMessageWithGUID(Request&, const std::string& guid, const Echo& queryID);
void loadHistory(Request&, const Texts& ids, ChatStyle style, const Texts& services, std::uint64_t limit,
                 const std::string& beforeGUID, const std::string& afterGUID, const Echo& chatID, const Echo& queryID);
void loadPagedHistory(Request&, const std::string& guid, const Texts& ids, ChatStyle style, const Texts& services,
                      std::uint64_t before, std::uint64_t after, const Echo& chatID, const Echo& queryID);
void loadUnread(Request&, const Texts& ids, ChatStyle style, const Texts& services, std::uint64_t limit,
                const std::string& fallbackGUID, const Echo& chatID, const Echo& queryID);
void loadFrequentReplies(Request&, const Texts& ids, ChatStyle style, const Texts& services, std::uint64_t limit,
                         const Echo& chatID, const Echo& queryID);
void loadAttachments(Request&, const Texts& ids, ChatStyle style, const Texts& services, const Echo& chatID,
                     const Echo& queryID);
void deleteMessagesWithGUIDs(Request&, const Texts& guids, const Echo& queryID);
void clearHistory(Request&, const Texts& ids, ChatStyle style, const Texts& services, const std::string& beforeGUID,
                  const std::string& afterGUID, const std::string& chatID, const Echo& queryID);
void cleanupAttachments(Request&);

// CallRequests

void requestPendingVCInvites(Request&);
void requestPendingACInvites(Request&);
void forwardAVAction(Request&, const std::optional<std::string>& account, std::uint32_t action, const Value& arguments,
                     const Value& call, bool isVideo);

// TransferRequests

void fileTransferCreated(Request&, const std::string& guid, const Dictionary& properties);
void fileTransferUpdated(Request&, const std::string& guid, const Dictionary& properties);
void fileTransferAccepted(Request&, const std::string& guid, const std::string& path, bool autoRename, bool overwrite);
void fileTransferStopped(Request&, const std::string& guid);
void fileTransferRemoved(Request&, const std::string& guid);
void sendStandaloneFileTransfer(Request&, const std::string& guid);
void deleteFileTransfer(Request&, const std::string& guid);
void markAttachment(Request&, const std::string& guid, const std::string& sender, const Texts& recipients,
                    bool isIncoming);
void downloadHighQualityVariant(Request&, const std::string& guid);
void downloadSticker(Request&, const std::string& guid);
void downloadStickerPack(Request&, const std::string& guid, bool isIncomingMessage, bool ignoreCache);
