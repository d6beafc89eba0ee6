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
constexpr std::string_view accountPiece = "account:";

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

// The place of "account:" in the request's name. A request that has no such piece names the account alone.
std::size_t placeOfAccount(std::string_view request) {
    const std::size_t start = request.find(accountPiece);
    return start == request.npos ? 0 : std::ranges::count(request.substr(0, start), ':');
}

// The call that the session gets. Whatever its name has a place for beyond the request's arguments is none.
kondu::Call operationFor(kondu::Call request, std::size_t account, std::string_view operation) {
    std::string& name = request.method;
    if (operation.empty())
        name.erase(name.find(accountPiece), accountPiece.size());
    else
        name = operation;
    if (!lowerAscii(name).ends_with(accountPiece)) request.arguments.erase(request.arguments.begin() + account);
    request.arguments.resize(std::ranges::count(name, ':'));
    return request;
}

// The GUID of the Nth message from the end, among the chat's last few that stand by themselves.
std::string stickerTargetIn(IMDMessageStore& messages, const IMDChat& chat, std::uint64_t fromBottom) {
    constexpr int lookedAt = 20;
    std::vector<IMItem> kept = orEmpty(messages.messagesIn(chat.conversation(), {}, lookedAt));
    std::erase_if(kept, [](const IMItem& item) { return item.isAssociatedMessageItem(); });
    if (kept.empty()) return {};
    return (kept.size() > fromBottom ? kept[kept.size() - fromBottom] : kept.back()).guid;
}

}  // namespace

void warnOfRefusal(const Request& request, Capabilities needs) {
    warning_log.warning(
        "VALIDATE_LISTENER: No listener found for messageContext: %@, localObject: %@ capability: %{public}@",
        &request.context, request.context.localObject.lock().get(), IMStringFromCHBListenerCapabilities(needs));
}

RequestHandler forward(std::string_view operation) {
    const std::function<void(Request&)> serve = [operation](Request& request) {
        const std::size_t account = placeOfAccount(request.call.method);
        const Value& accountID = request.call.arguments[account];
        IMDServiceSession* session = findSession(request.hub.accounts, accountID.to<std::string>().value_or(""));
        if (!session) return;
        if (request.call.method.starts_with("sendMessage:")) recordMetricIsNimbaseEnabled();
        request.call = operationFor(std::move(request.call), account, operation);
        handToSession(request, *session);
    };
    return {serve, warnOfRefusal};
}

void forwardToQuillet(Request& request) {
    if (IMDServiceSession* session = request.hub.accounts.anySessionForServiceName(quilletServiceName))
        handToSession(request, *session);
}

void sendMappingPacket(Request&, const std::string&, const std::string& handle, const std::string& accountID) {
    messaging_log.info("Forwarding mapping packet");
    recordCall("IMDLocationSharingController", "_forwardMappingPacket:toID:account:", {handle, accountID});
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
