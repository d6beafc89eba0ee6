#include "messaging/parleyd/requests/StoreSide.h"

#include "messaging/parleyd/standins/RecordedCalls.h"
#include "platform/values/Text.h"

std::string listed(const Texts& texts) { return "(" + join(texts, ", ") + ")"; }

std::optional<IMItem> changeMessage(Request& request, const std::string& guid,
                                    const std::function<void(IMItem&)>& change) {
    IMDMessageStore& messages = request.hub.store.messages;
    return orEmpty(messages.messageWithGUID(guid)) ? orEmpty(messages.changeItem(guid, change)) : std::nullopt;
}

void tellOfUpdatedMessage(const Request& request, const IMItem& message) {
    request.chatListeners().send("account:chat:style:chatProperties:messageUpdated:", message.accountID, Value(),
                                 ChatStyle{0}, Value(), message);
}

void tellOfUpdatedMessages(const Request& request, const std::string& accountID, const std::optional<IMDChat>& chat,
                           const std::vector<IMItem>& messages) {
    request.chatListeners().send("account:chat:style:chatProperties:messagesUpdated:", accountID,
                                 chat ? chat->chatIdentifier : Value(), chat ? chat->style : ChatStyle{0}, Value(),
                                 newestThatFitAFrame(CHBCreateSerializedIMMessageItemsfromArray(messages)));
}

void sendDeleteCommand(const Request& request, const std::string& service, const Dictionary& command,
                       const std::string& chatGUID) {
    const char* through = service == smsServiceName ? smsServiceName : quilletServiceName;
    if (IMDServiceSession* session = request.hub.accounts.anySessionForServiceName(through))
        session->sendDeleteCommand(command, chatGUID);
    request.hub.unsent.review();  // takes back what has not gone yet
}

void IMFennamoorMessageDeleteLog() { recordCall("Chatterutil", "IMFennamoorMessageDeleteLog"); }
