#include <algorithm>

#include "messaging/parleyd/requests/Requests.h"
#include "messaging/parleyd/standins/NimbaseSettings.h"
#include "messaging/parleyd/standins/RecordedCalls.h"
#include "platform/chatter/ChatterLog.h"
#include "platform/chatter/Chatterhub.h"
#include "platform/crypto/Digest.h"
#include "platform/queues/Catching.h"
#include "platform/urls/Urls.h"
#include "platform/values/Text.h"

namespace {

constexpr Log forwarding_log{"IMDaemon"};

// A request that goes to the session of the account among its arguments.
struct Forward {
    std::string_view request;
    std::string_view kinds;           // the letters of Kind, with '@' for the account
    std::string_view operation = {};  // empty: the request's name without its "account:"
};

constexpr Forward statusForwards[] = {
    {"autoLoginAccount:", "@", "autoLogin"},
    {"autoReconnectAccount:", "@", "autoReconnect"},
    {"loginAccount:", "@", "login"},
    {"logoutAccount:", "@", "logout"},
};

constexpr Forward openForwards[] = {
    {"holdBuddyUpdatesAccount:", "@", "holdBuddyUpdates"},
    {"resumeBuddyUpdatesAccount:", "@", "resumeBuddyUpdates"},
    {"requestGroupsAccount:", "@", "requestGroups"},
    {"startWatchingBuddy:account:", "s@"},
    {"stopWatchingBuddy:account:", "s@"},
    {"requestProperty:ofPerson:account:", "ss@"},
    {"setValue:ofProperty:ofPerson:account:", "vss@"},
};

constexpr Forward accountForwards[] = {
    {"authenticateAccount:", "@", "authenticateAccount:"},
    {"registerAccount:", "@", "registerAccount:"},
    {"unregisterAccount:", "@", "unregisterAccount:"},
    {"passwordUpdatedAccount:", "@", "passwordUpdatedWithAccount:"},
    {"validateProfileAccount:", "@", "validateProfileWithAccount:"},
    {"updateAuthorizationCredentials:token:account:", "ss@", "updateAuthorizationCredentials:token:account:"},
    {"setBlockingMode:account:", "u@"},
    {"setAllowList:account:", "a@"},
    {"setBlockList:account:", "a@"},
    {"setBlockIdleStatus:account:", "b@"},
    {"addAliases:account:", "a@", "addAliases:account:"},
    {"removeAliases:account:", "a@", "removeAliases:account:"},
    {"validateAliases:account:", "a@", "validateAliases:account:"},
    {"unvalidateAliases:account:", "a@", "unvalidateAliases:account:"},
    {"enrollDeviceForSMSRelay:account:", "s@", "enrollDeviceInSMSRelay:"},
    {"unEnrollDeviceForSMSRelay:account:", "s@", "unEnrollDeviceInSMSRelay:"},
    {"enrollSelfDeviceForSMSRelay:", "@", "enrollSelfDeviceInSMSRelay"},
};

constexpr Forward buddyListForwards[] = {
    {"changeGroups:account:", "d@"},          {"changeGroup:changes:account:", "sd@"},
    {"renameGroup:to:account:", "ss@"},       {"acceptSubscriptionRequest:from:account:", "bs@"},
    {"requestSubscriptionTo:account:", "s@"},
};

constexpr Forward chatForwards[] = {
    {"leaveChatID:identifier:style:account:", "ssc@"},
    {"leaveQuilletChatID:identifier:style:account:", "ssc@"},
    {"removeChatID:identifier:style:account:", "ssc@"},
    {"declineInvitationToChatID:identifier:style:account:", "ssc@"},
    {"closeSessionChatID:identifier:style:account:", "ssc@"},
    {"sendReadReceiptForMessage:toChatID:identifier:style:account:", "mssc@"},
    {"sendPlayedReceiptForMessage:toChatID:identifier:style:account:", "mssc@"},
    {"sendSavedReceiptForMessage:toChatID:identifier:style:account:", "mssc@"},
    {"setProperties:ofParticipant:inChatID:identifier:style:account:", "dsssc@"},
    {"sendCommand:withProperties:toPerson:account:", "nds@"},
    {"sendCommand:withProperties:toPerson:account:toChatID:identifier:style:", "nds@ssc"},
};

constexpr std::string_view sendMessageRequest = "sendMessage:toChatID:identifier:style:account:";
constexpr Forward sendingForwards[] = {
    {"joinChatID:handleInfo:identifier:style:groupID:lastAddressedHandle:lastAddressedSIMID:joinProperties:account:",
     "sascsssd@"},
    {"invitePersonInfo:withMessage:toChatID:identifier:style:account:", "dmssc@"},
    {"invitePersonInfoToQuilletChat:withMessage:toChatID:identifier:style:account:", "dmssc@"},
    {"removePersonInfo:chatID:identifier:style:account:", "dssc@"},
    {"removePersonInfoFromQuilletChat:chatID:identifier:style:account:", "dssc@"},
    {sendMessageRequest, "mssc@"},
};

constexpr Forward callForwards[] = {
    {"requestVCWithPerson:properties:conference:account:", "sds@"},
    {"respondToVCInvitationWithPerson:properties:conference:account:", "sds@"},
    {"cancelVCRequestWithPerson:properties:conference:reason:account:", "sdsn@"},
    {"cancelVCRequestWithPerson:properties:conference:account:", "sds@",
     "cancelVCRequestWithPerson:properties:conference:reason:"},
    {"sendCounterProposalToPerson:properties:conference:account:", "sds@"},
    {"sendVCUpdate:toPerson:conference:account:", "xss@"},
    {"sendAVMessageToPerson:sessionID:type:userInfo:conference:account:", "suuds@"},
    {"relay:sendInitateRequest:toPerson:account:", "sds@"},
    {"relay:sendUpdate:toPerson:account:", "sds@"},
    {"relay:sendCancel:toPerson:account:", "sds@"},
};

constexpr Capabilities sendingCapabilities = kCHBListenerCapChats | kCHBListenerCapSendMessages;

void warnOfRefusal(const RequestRow& row, const Request& request) {
    warning_log.warning(
        "VALIDATE_LISTENER: No listener found for messageContext: %@, localObject: %@ capability: %{public}@",
        &request.context, request.context.localObject.lock().get(),
        IMStringFromCHBListenerCapabilities(row.needs.value_or(0)));
}

IMDServiceSession* findSession(const IMDAccountController& accounts, const std::string& accountID) {
    if (IMDServiceSession* own = accounts.sessionForAccount(accountID)) return own;
    warning_log.warning("FIND_SESSION: No session found for account, attempting to find ANYTHING for the service: %@",
                        accountID);
    const IMDAccount* account = accounts.accountForAccountID(accountID);
    IMDServiceSession* any = account ? accounts.anySessionForServiceName(account->service.internalName) : nullptr;
    if (!any) warning_log.warning("FIND_SESSION: No session ever found for account: %@", accountID);
    return any;
}

void handToSession(Request& request, IMDServiceSession& session) {
    request.daemon.currentMessageContext = request.context;
    const Result<void> handled = catching([&] { session.receive(std::move(request.call)); });
    request.daemon.currentMessageContext = {};
    if (handled) return;
    forwarding_log.info("Exception caught forwarding to session: %@", handled.error());
    simulateCrashReport(forwarding_log, handled.error());
}

// The call that the session gets. Whatever its name has a place for beyond the request's arguments is none.
kondu::Call operationFor(const Forward& forward, Array arguments) {
    constexpr std::string_view accountPart = "account:";
    std::string name(forward.operation.empty() ? forward.request : forward.operation);
    if (forward.operation.empty()) name.erase(name.find(accountPart), accountPart.size());
    if (!lowerAscii(name).ends_with(accountPart)) arguments.erase(arguments.begin() + forward.kinds.find('@'));
    arguments.resize(std::ranges::count(name, ':'));
    return {std::move(name), std::move(arguments)};
}

void addForwards(RequestRows& rows, Capabilities needs, std::span<const Forward> forwards) {
    for (const Forward& forward : forwards) {
        const auto handler = [&forward](Request& request) {
            const Value& account = request.call.arguments[forward.kinds.find('@')];
            IMDServiceSession* session = findSession(request.hub.accounts, account.to<std::string>().value_or(""));
            if (!session) return;
            if (forward.request == sendMessageRequest) recordMetricIsNimbaseEnabled();
            request.call = operationFor(forward, std::move(request.call.arguments));
            handToSession(request, *session);
        };
        std::vector<Kind> kinds;
        for (const char letter : forward.kinds) kinds.push_back(letter == '@' ? Kind::text : static_cast<Kind>(letter));
        rows.push_back({forward.request, std::move(kinds), needs, handler, warnOfRefusal});
    }
}

void forwardToQuillet(Request& request) {
    if (IMDServiceSession* session = request.hub.accounts.anySessionForServiceName(quilletServiceName))
        handToSession(request, *session);
}

void sendMappingPacket(Request&, const std::string&, const std::string& handle, const std::string& accountID) {
    messaging_log.info("Forwarding mapping packet");
    recordCall("IMDLocationSharingController", "_forwardMappingPacket:toID:account:", {handle, accountID});
}

// The GUID of the Nth message from the end, among the chat's last few that stand by themselves.
std::string stickerTargetIn(IMDMessageStore& messages, const IMDChat& chat, std::uint64_t fromBottom) {
    constexpr int lookedAt = 20;
    std::vector<IMItem> kept = orEmpty(messages.messagesIn(chat.conversation(), {}, lookedAt));
    std::erase_if(kept, [](const IMItem& item) { return item.isAssociatedMessageItem(); });
    if (kept.empty()) return {};
    return (kept.size() > fromBottom ? kept[kept.size() - fromBottom] : kept.back()).guid;
}

void sendSticker(Request& request, const std::string& path, const std::string& chatGUID, std::uint64_t fromBottom,
                 const std::string& x, const std::string& y, const std::string& scale,
                 const std::string& balloonWidth) {
    Chatterhub& hub = request.hub;
    IMDServiceSession* session = hub.accounts.anySessionForServiceName(quilletServiceName);
    const std::optional<IMDChat> chat = hub.chats.existingChatWithGUID(chatGUID);
    if (!session) return;
    if (fromBottom == 0 || !chat)
        return warning_log.warning("Refusing a sticker for bubble %llu of chat %@", fromBottom, chatGUID);
    const std::optional<std::string> guid = hub.transfers.guidForNewOutgoingTransferWithLocalURL(fileURLForPath(path));
    if (!guid) return warning_log.warning("Refusing a sticker whose file cannot be had: %@", path);

    hub.transfers.change(*guid, [&](IMFileTransfer& transfer) {
        transfer.isSticker = true;
        transfer.properties["stickerUserInfo"] =
            Dictionary{{"IMStickerUserInfoStickerHashKey", toHex(md5(readFile(transfer.path).valueOr({})))},
                       {"IMStickerUserInfoStickerGUIDKey", Path(path).filename().native()},
                       {"IMStickerUserInfoAssociatedLayoutIntentKey", "0"},
                       {"IMStickerUserInfoLayoutIntentKey", "0"},
                       {"IMStickerUserInfoParentPreviewWidthKey", balloonWidth},
                       {"IMStickerUserInfoRotationKey", "0.0"},
                       {"IMStickerUserInfoScaleKey", scale},
                       {"IMStickerUserInfoXScalarKey", x},
                       {"IMStickerUserInfoYScalarKey", y}};
    });
    session->sendMessage({.guid = hub.stringGUID(),
                          .body = IMCreateSuperFormatStringWithAppendedFileTransfers({}, {*guid}),
                          .flags = messageFlag::finished | messageFlag::fromMe,
                          .time = hub.currentServerTime(),
                          .associatedMessageGUID = stickerTargetIn(hub.store.messages, *chat, fromBottom),
                          .associatedMessageType = IMItem::stickerType,
                          .association = {{"location", 0}, {"length", INT64_MAX}},
                          .fileTransferGUIDs = {*guid}},
                         chat->chatIdentifier, chat->style);
}

}  // namespace

RequestRows forwardingRequests() {
    RequestRows rows{
        {"sendBalloonPayload:attachments:withMessageGUID:bundleID:",
         {Kind::data, Kind::array, Kind::text, Kind::text},
         kCHBListenerCapChats,
         forwardToQuillet,
         warnOfRefusal},
        {"updateBalloonPayload:attachments:forMessageGUID:",
         {Kind::data, Kind::array, Kind::text},
         kCHBListenerCapChats,
         forwardToQuillet,
         warnOfRefusal},
        {"eagerUploadTransfer:", {Kind::dictionary}, unchecked, forwardToQuillet},
        {"eagerUploadCancel:", {Kind::text}, unchecked, forwardToQuillet},
        requestRow("sendMappingPacket:toHandle:account:", sendingCapabilities, sendMappingPacket)
            .ifRefused(warnOfRefusal),
        requestRow("sendStickerAtPath:toChatID:forNBubbleFromTheBottom:atX:atY:scale:balloonWidth:", unchecked,
                   sendSticker),
    };
    addForwards(rows, kCHBListenerCapManageStatus, statusForwards);
    addForwards(rows, *anyListener, openForwards);
    addForwards(rows, kCHBListenerCapAccounts, accountForwards);
    addForwards(rows, kCHBListenerCapBuddyList, buddyListForwards);
    addForwards(rows, kCHBListenerCapChats, chatForwards);
    addForwards(rows, sendingCapabilities, sendingForwards);
    addForwards(rows, kCHBListenerCapVelmarVC | kCHBListenerCapVelmarLegacyVC | kCHBListenerCapVelmarAC, callForwards);
    return rows;
}
