/*
 * Turns a request dictionary into a reply dictionary: answer() hands it to serve(), which picks
 * the work by the request's name, and packs a failure into the reply. Messages are read in
 * portions, with a note whether more follow. A message to store is written in one transaction
 * together with the chat it may need.
 */
#include "platform/chatter/store/StoreRequestServer.h"

#include "platform/chatter/store/KeepwellProtocol.h"
#include "platform/queues/Device.h"
#include "platform/values/Binary.h"

namespace {
constexpr std::size_t replyBytesMax = 4 << 20, replyValuesMax = 200'000;  // one more message still fits a frame
}

Dictionary StoreRequestServer::answer(const Dictionary& request) {
    Result<Dictionary> reply = serve(request);
    return reply ? *std::move(reply) : Dictionary{{"error", archive(reply.error())}};
}

Result<Dictionary> StoreRequestServer::serve(const Dictionary& request) {
    const std::string name = request.get("request", "");
    if (name == keepwell::greatestRow) return Dictionary{{"row", TRY(store_.messages.greatestRow())}};
    if (name == keepwell::messagesBetweenRows) return messagesBetweenRows(request);
    if (name == keepwell::storeMessage) return storeMessage(request);
    return posixError(posix::invalidArgument, "there is no such request");
}

Result<Dictionary> StoreRequestServer::messagesBetweenRows(const Dictionary& request) {
    const auto first = request.at("first").to<std::int64_t>(), last = request.at("last").to<std::int64_t>();
    if (!first || !last) return posixError(posix::invalidArgument, "it needs a first and a last row");
    Array messages;
    binary::Extent extent;
    std::int64_t reached = *first;
    for (const IMItem& item : TRY(store_.messages.messagesBetweenRows(*first, *last, replyBytesMax))) {
        extent.add(binary::extentOf(messages.emplace_back(archive(item))));
        reached = item.rowID;
        // Measured after the message is in, so that one too large for the limits still goes out
        // and the reader gets on. With 199,999 values gathered, a message of 5 makes 200,004 and
        // is the last of this reply.
        if (extent.size > replyBytesMax || extent.values > replyValuesMax) break;
    }
    // Looks on from the last row sent, so it notices what is left over whether this loop has
    // stopped early or the store has at its byte limit.
    const bool hasMore = !TRY(store_.messages.messagesBetweenRows(reached, *last, 0)).empty();
    return Dictionary{{"messages", std::move(messages)}, {"more", hasMore}};
}

Result<Dictionary> StoreRequestServer::storeMessage(const Dictionary& request) {
    std::optional<IMItem> item = unarchive<IMItem>(request.at("message"));
    if (!item) return posixError(posix::invalidArgument, "it needs a message");
    const std::string handlesChat = IMCopyGUIDForChat(item->handle, item->service, oneToOneChatStyle);
    const std::string chatGUID = request.get("chatGUID", handlesChat);
    TRY(store_.file.write([&]() -> Result<void> {
        std::optional<IMDChat> chat = TRY(store_.chats.chatWithGUID(chatGUID));
        // Only the chat of the handle itself can be made here, with that handle as its one
        // participant; who takes part in another chat is not known here.
        if (!chat && chatGUID != handlesChat) return posixError(posix::noSuchFile, "there is no such chat");
        if (!chat)
            chat = TRY(store_.chats.storeChat({.guid = chatGUID,
                                               .chatIdentifier = item->handle,
                                               .serviceName = item->service,
                                               .accountID = item->accountID,
                                               .participants = {item->handle}}));
        item = TRY(store_.messages.storeItemInChat(*item, *chat, nanoseconds(device_.engine.wallTime())));
        return {};
    }));
    return Dictionary{{"row", item->rowID}};
}
