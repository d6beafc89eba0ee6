#include "platform/chatter/sessions/SMSSession.h"

#include "platform/chatter/Chatterhub.h"
#include "platform/qdn/Topics.h"

namespace {

IMItem textOf(const IMItem& item) {
    return {.guid = item.guid, .text = item.text, .subject = item.subject, .time = item.time};
}

}  // namespace

SMSSession::SMSSession(Chatterhub& hub, IMDAccount& account) : MessageSession(hub, account, qdn::telephoneTopic) {}

std::vector<std::string> SMSSession::addressesFor(const IMItem&, const IMDChat& chat) const {
    return chat.isGroup() ? std::vector<std::string>() : std::vector{chat.chatIdentifier};
}

// What is undelivered on Quillet may have waited for a way to go as SMS.
void SMSSession::loginStatusChanged() {
    MessageSession::loginStatusChanged();
    if (loginStatus() == LoginStatus::loggedIn) hub_.relaymoor.checkSoon();
}

// Its identifier differs from that of the same message on Quillet, which may still be on its way.
Result<void> SMSSession::postItem(const IMItem& item, const IMDChat&, const Parcels& parcels,
                                  const Outbox::Posting& posting) {
    const Letter letter{.kind = Letter::Kind::item, .item = textOf(item).encode(), .parcels = parcels};
    return post(recordFields::encode(letter), posting.address, {},
                {{QDNSendMessageOptionIdentifierKey, posting.identifier() + "\n" + service()}})
        .error();
}

Result<void> SMSSession::take(const Incoming& incoming) {
    const auto letter = recordFields::decode<Letter>(incoming.message);
    std::optional<IMItem> content = contentOf(textOf(*IMItem::decode(letter.item)));
    if (letter.kind != Letter::Kind::item || !content || !isProperName(incoming.from) || !areProper(letter.parcels))
        return dropAsMalformed(incoming);
    content->handle = incoming.from;
    return admit(std::move(*content), newChat(incoming.from, oneToOneChatStyle, incoming.to), letter.parcels,
                 incoming.takenAt);
}
