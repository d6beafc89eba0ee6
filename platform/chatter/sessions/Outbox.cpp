/*
 * Takes stored, unsent rows through one lane per chat. A lane has the GUIDs that wait and at most
 * one flight, and advance drives it: begin reads the next row, postDue posts it to the due
 * addresses, and finish writes the result. A flight stays as long as an address is due or
 * unreported, or a route is being sought. Answers to queries, packing, routes and postings arrive
 * later, change the flight and call advance again. What is worth another try stays due until a
 * timer calls proceed. The lanes can be rebuilt from the store by load.
 */
#include "platform/chatter/sessions/Outbox.h"

#include <algorithm>

#include "platform/chatter/ChatterLog.h"
#include "platform/chatter/Chatterhub.h"
#include "platform/chatter/sessions/MessageSession.h"
#include "platform/ether/Envelope.h"
#include "platform/queues/Program.h"
#include "platform/values/Text.h"

namespace {

constexpr Duration retryDelay = 60s;

// None: it may yet work.
SendError sendErrorFor(const Error& error) {
    using ether::Outcome;
    const auto is = [&](const Error& other) { return error.is(other.domain, other.code); };
    // No space is a passing state, so the address becomes due again instead of failing the
    // message.
    if (is(QDNError(QDNRefusal::noSpace))) return SendError::none;
    if (is(QDNSendError(Outcome::unknownDestination)) || is(QDNError(QDNRefusal::unknownDestination)))
        return SendError::noSuchRecipient;
    return is(QDNSendError(Outcome::timedOut)) ? SendError::timedOut : SendError::other;
}

bool hasStoppedFile(const IMItem& message, IMDFileTransferCenter& transfers) {
    // A transfer that cannot be found counts as not stopped, since an empty one stands in for it.
    return std::ranges::any_of(message.fileTransferGUIDs, [&](const std::string& guid) {
        return transfers.transferForGUID(guid)
            .value_or(IMFileTransfer())
            .properties.contains(transferProperty::stopped);
    });
}

}  // namespace

Outbox::Posting Outbox::Posting::withIdentifier(std::string_view identifier) {
    // "guid\naddress\nmore" gives the first two lines, and what follows is ignored. With fewer
    // than two lines the posting is empty.
    const std::vector<std::string> lines = split(identifier, '\n');  // a session may add one
    return lines.size() < 2 ? Posting() : Posting{lines[0], lines[1]};
}

Outbox::Outbox(Chatterhub& hub, MessageSession& session)
    : hub_(hub),
      session_(session),
      retry_(hub.program.mainQueue, [this] { proceed(); }),
      packingRetry_(hub.program.mainQueue, [this] { proceed(); }) {}

void Outbox::add(const IMItem& stored, const IMDChat& chat) {
    // The row is already in the store, so load will find it. Queueing it here as well would put it
    // into the lane twice.
    if (!loaded_) return proceed();
    lanes_[chat.guid].waiting.push_back(stored.guid);
    advance(chat.guid);
}

Result<void> Outbox::load() {
    // An earlier attempt may have failed halfway; its lanes would otherwise be filled a second
    // time.
    lanes_.clear();
    for (const IMItem& item : TRY(hub_.store.messages.unsentMessages())) {
        // A row without an account is taken too, and for a service that uses the SIM the account
        // does not matter.
        const bool isOurs = item.accountID == session_.account.accountID || item.accountID.empty() ||
                            session_.account.service.usesSIM();
        if (item.service != session_.service() || !isOurs) continue;
        if (const auto chat = TRY(hub_.store.messages.chatForMessageGUID(item.guid)))
            lanes_[chat->guid].waiting.push_back(item.guid);
    }
    // Set last: if a read above fails, the next proceed loads everything anew.
    loaded_ = true;
    return {};
}

void Outbox::proceed() {
    if (session_.loginStatus() != LoginStatus::loggedIn) return;
    if (!loaded_ && !succeeded(load())) return tryAgainLater();
    for (auto lane = lanes_.begin(); lane != lanes_.end();) {
        // A flight whose query is still open is left alone, because its answer will post it.
        if (auto& flight = lane->second.flight; flight && !flight->query) postDue(*flight);
        // advance may erase the lane. So the iterator moves on first, and the key is copied, as a
        // reference to it would die with the lane.
        advance(std::string((lane++)->first));
    }
}

void Outbox::reload() {
    lanes_.clear();
    // While logged out this stays false, and the rows are read at the first proceed after login.
    loaded_ = false;
    proceed();
}

std::map<std::string, Outbox::Lane>::iterator Outbox::laneWithFlightOf(const std::string& guid) {
    return std::ranges::find_if(
        lanes_, [&](const auto& entry) { return entry.second.flight && entry.second.flight->item.guid == guid; });
}

// One that has failed although it is posted to every address cannot be called back: its report tells the truth.
void Outbox::withdraw(const IMItem& stored) {
    const auto lane = laneWithFlightOf(stored.guid);
    if (lane == lanes_.end()) return;
    std::optional<Flight>& flight = lane->second.flight;
    // Holds only while the message still belongs to this service. If it has gone to another, or an
    // address is still due, the flight is dropped and the lane goes on.
    if (stored.service == session_.service() && flight->due.empty() && !flight->unreported.empty()) return;
    flight.reset();
    advance(std::string(lane->first));
}

void Outbox::withdrawDeleted() {
    for (auto next = lanes_.begin(); next != lanes_.end();) {
        // Stepped on before the body, since advance may erase this lane.
        auto& [chatGUID, lane] = *next++;
        // If the store cannot tell, the message counts as not deleted and its flight goes on.
        if (!lane.flight || !hub_.store.messages.wasDeleted(lane.flight->item.guid).valueOr(false)) continue;
        session_.withdrawPosted(lane.flight->item.guid);
        lane.flight.reset();
        advance(std::string(chatGUID));
    }
}

// Runs the lane until it has to wait or is empty. With one row and one address: begin posts it and
// the loop returns with one address unreported; the report empties that set and calls again;
// finish marks the row, the flight is reset, and the lane is erased. After a call the lane may be
// gone, so callers must not use references into it.
void Outbox::advance(const std::string& chatGUID) {
    Lane& lane = lanes_.at(chatGUID);
    while (lane.flight || !lane.waiting.empty()) {
        if (!lane.flight) {
            if (session_.loginStatus() != LoginStatus::loggedIn) return;
            // On failure the GUID is still at the front of the lane, so the retry begins with the
            // same row and the order is kept.
            if (!succeeded(begin(lane))) return tryAgainLater();
            // begin may have skipped the row and left no flight, so both conditions are looked at
            // again.
            continue;
        }
        if (!lane.flight->unreported.empty() || !lane.flight->due.empty()) return;
        if (waitsForRoute(*lane.flight)) return;
        // The flight is kept if the store cannot be written; the retry then only has to finish,
        // not to post again.
        if (!finish(*lane.flight)) return tryAgainLater();
        lane.flight.reset();
    }
    lanes_.erase(chatGUID);
}

Result<void> Outbox::begin(Lane& lane) {
    const std::optional<IMItem> item = TRY(hub_.store.messages.itemWithGUID(lane.waiting.front()));
    const std::optional<IMDChat> chat = TRY(hub_.store.messages.chatForMessageGUID(lane.waiting.front()));
    // Comes after both reads: a failed read must not lose the GUID.
    lane.waiting.pop_front();
    // Deleted, sent meanwhile or moved to another service: without a flight, advance takes the
    // next one.
    if (!item || !chat || !item->isUnsent() || item->service != session_.service()) return {};

    // The callbacks below hold a reference to this flight. It stays valid because a map does not
    // move its entries, but only until the flight is reset.
    Flight& flight = lane.flight.emplace(Flight{*item, *chat, session_.addressesFor(*item, *chat)});
    // With nothing due and nothing unreported, advance goes straight on to finish with this error.
    if (flight.due.empty()) flight.error = SendError::noSuchRecipient;
    // Else the user's other devices would get what then counts as not sent.
    if (flight.due.size() > 1 && item->isMessage() && (chat->isGroup() || !chat->hasHadSuccessfulQuery))
        askWhoIsThere(flight);
    else
        postDue(flight);
    return {};
}

void Outbox::askWhoIsThere(Flight& flight) {
    const auto answered = [this, &flight](const Result<std::vector<std::string>>& known) {
        // If the query itself failed, nobody is left out and all addresses are tried. The user's
        // own other addresses are not among the participants, so the answer does not touch them.
        for (const std::string& address : flight.chat.participants)
            if (known && !std::ranges::count(*known, address)) leaveOut(flight, address);
        flight.query.reset();
        postDue(flight);
        advance(std::string(flight.chat.guid));
    };
    flight.query = std::make_unique<QDNAddressQuery>(flight.chat.participants, hub_.program.mainQueue, answered);
}

// A message fails for want of a recipient only if it has none at all.
void Outbox::leaveOut(Flight& flight, const std::string& address) {
    std::erase(flight.due, address);
    if (flight.chat.hasParticipant(address)) flight.leftOut.insert(address);  // else it is a former one of the user's
    const auto isLeftOut = [&](const std::string& member) { return flight.leftOut.contains(member); };
    // Of participants a and b, leaving out a still lets b have the message. Once b is left out
    // too, the user's own devices are taken off the due list as well and the message fails.
    if (!std::ranges::all_of(flight.chat.participants, isLeftOut)) return;
    flight.due.clear();
    flight.error = SendError::noSuchRecipient;
}

void Outbox::postDue(Flight& flight) {
    if (session_.loginStatus() != LoginStatus::loggedIn) return;
    // Files come first: pack calls back here once the parcels are there, and until then the
    // addresses stay due.
    if (!flight.due.empty() && flight.parcels.size() < flight.item.fileTransferGUIDs.size()) return pack(flight);
    // The list is emptied before the loop because noteFailure may put an address back into it,
    // which would upset a loop over the list itself.
    for (const std::string& address : std::exchange(flight.due, {})) {
        const Result<void> posted =
            session_.postItem(flight.item, flight.chat, flight.parcels, {flight.item.guid, address});
        if (posted)
            flight.unreported.insert(address);
        else
            noteFailure(flight, address, posted.error());
    }
}

void Outbox::pack(Flight& flight) {
    // proceed comes by here again while files are being packed, and must not start a second
    // packing.
    if (flight.packing) return;
    flight.packing = session_.pack(flight.item, [this, &flight](Parcels parcels, SendError error) {
        flight.packing.reset();
        // That may have taken long: the message may have been deleted, have failed, or have gone another way.
        const auto now = hub_.store.messages.itemWithGUID(flight.item.guid);
        if (!succeeded(now)) return packingRetry_.failed();
        // Copied because the flight, which owns the string, may be reset in the next branch.
        const std::string chatGUID = flight.chat.guid;
        if (!*now || !(*now)->isUnsent() || (*now)->service != flight.item.service) {
            lanes_.at(chatGUID).flight.reset();
        } else if (error != SendError::none) {
            // Nothing will be posted any more, so advance can finish the message with this error.
            flight.due.clear();
            flight.error = error;
        } else if (parcels.empty()) {
            // No error but no parcels either: not ready yet. The addresses stay due, and the
            // backoff calls proceed later.
            return packingRetry_.failed();
        } else {
            packingRetry_.succeeded();
            flight.parcels = std::move(parcels);
            postDue(flight);
        }
        advance(chatGUID);
    });
}

void Outbox::noteFailure(Flight& flight, const std::string& address, const Error& error) {
    chatter_log.notice("%{public}@ was not taken for %@: %{public}@", flight.item, address, error);
    SendError failure = sendErrorFor(error);
    // A message is given up long before QDN's time is over, unless the clock was set.
    if (failure == SendError::timedOut && isStillUnsent(flight.item)) failure = SendError::none;
    // One unknown member does not fail a group's message; leaveOut sets the error once nobody
    // remains.
    if (failure == SendError::noSuchRecipient && !session_.isOwnAddress(address)) {
        leaveOut(flight, address);
    } else if (failure != SendError::none) {
        // Kept until the other addresses are done; finish then writes it for the whole message.
        flight.error = failure;
    } else {
        flight.due.push_back(address);
        tryAgainLater();
    }
}

bool Outbox::isStillUnsent(const IMItem& item) const {
    const auto stored = hub_.store.messages.itemWithGUID(item.guid);
    // A failed read counts as unsent: better one more try than a failure that may be wrong.
    return !succeeded(stored) || (*stored && (*stored)->isUnsent());
}

bool Outbox::reported(const Posting& posting, const Error& error) {
    const auto lane = laneWithFlightOf(posting.guid);
    if (lane == lanes_.end()) return false;
    Flight& flight = *lane->second.flight;
    // erase gives the number removed, 1 or 0, which tells whether this address was being waited
    // for.
    const bool wasAwaited = flight.unreported.erase(posting.address);
    // A success may belong to an earlier posting while the address is due again; it need not be
    // posted once more. A failure that nobody awaits is ignored.
    if (!error) std::erase(flight.due, posting.address);
    if (error && wasAwaited) noteFailure(flight, posting.address, error);
    advance(std::string(lane->first));
    return true;
}

// The row stays unsent meanwhile: nobody hears of a failure that SMS may yet mend, whatever is killed.
bool Outbox::waitsForRoute(Flight& flight) {
    // mayFallBack is used up by the first question. When the answer calls advance, this is passed
    // over and the message can finish.
    if (flight.error != SendError::none && session_.service() == quilletServiceName && flight.item.isMessage() &&
        std::exchange(flight.mayFallBack, false) && !hasStoppedFile(flight.item, hub_.transfers))
        flight.routing = hub_.relaymoor.askForRoute(flight.item, flight.chat, flight.error, [this, &flight] {
            flight.routing.reset();
            advance(std::string(flight.chat.guid));
        });
    // Without a request there is nothing to wait for, and advance goes on to finish.
    return flight.routing != nullptr;
}

Result<void> Outbox::finish(const Flight& flight) {
    std::optional<IMItem> item;
    std::optional<IMDChat> chat;
    // The item and its chat change in one write, so that the store does not show one without the
    // other.
    TRY(hub_.store.file.write([&]() -> Result<void> {
        item = TRY(hub_.store.messages.changeItem(flight.item.guid, [&](IMItem& stored) {
            if (flight.error == SendError::none) stored.flags |= messageFlag::sent;
            // A row that already counts as sent keeps no error, whatever this flight has met.
            stored.error = stored.isSent() ? SendError::none : flight.error;
            stored.beginExpiringIfDue();
        }));
        chat = TRY(hub_.store.chats.chatWithGUID(flight.chat.guid));
        if (!chat || chat->serviceName != session_.service()) return {};
        // After an unknown recipient this is false, so the next message to the chat may ask again
        // who is there.
        chat->hasHadSuccessfulQuery = flight.error != SendError::noSuchRecipient;
        // Each finished message replaces the list of the one before. If b of a, b and c was
        // unknown, it holds b; after a message that reached all it is gone.
        if (flight.item.isMessage()) chat->properties.erase(chatPropertyLeftOut);
        if (flight.item.isMessage() && flight.error == SendError::none && !flight.leftOut.empty())
            chat->properties[chatPropertyLeftOut] = toArray({flight.leftOut.begin(), flight.leftOut.end()});
        return hub_.store.chats.storeChat(*chat).error();
    }));

    // The row or the chat is gone: nobody is told, but it counts as done, so that the lane does
    // not stick.
    if (!item || !chat) return {};
    chatter_log.info("Done with %{public}@", *item);
    item->isSent() ? hub_.herald.sent(*item, *chat) : hub_.herald.updated(*item, *chat);
    return {};
}

void Outbox::tryAgainLater() {
    // A timer that is already running is not put off: several failures within the 60 seconds share
    // one retry, and a steady flow of them cannot delay it.
    if (!retry_.armed()) retry_.arm(retryDelay);
}
