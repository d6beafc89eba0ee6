#include "platform/chatter/sessions/VisaviSession.h"

#include <algorithm>

#include "platform/chatter/Chatterhub.h"
#include "platform/chatter/sessions/Letter.h"
#include "platform/qdn/Topics.h"
#include "platform/queues/Engine.h"
#include "platform/queues/Program.h"

namespace {
constexpr double signalLifeSeconds = 60;
constexpr std::size_t conferencesMax = 64;
}  // namespace

struct VisaviSession::Signal {
    enum class Kind : std::uint8_t {
        none,
        invitation,
        response,
        cancel,
        counterProposal,
        update,
        message,
        relayInitiate,
        relayUpdate,
        relayCancel,
    };

    Kind kind = Kind::none;
    std::string conference;  // or the relay
    Dictionary properties;
    Bytes data;
    std::uint32_t sessionID = 0, type = 0;

    static void fields(auto& signal, auto field) {
        field("kind", signal.kind);
        field("conference", signal.conference);
        field("properties", signal.properties);
        field("data", signal.data);
        field("sessionID", signal.sessionID);
        field("type", signal.type);
    }
};

VisaviSession::VisaviSession(Chatterhub& hub, IMDAccount& account) : QDNSession(hub, account, qdn::visaviTopic) {
    using Kind = Signal::Kind;
    for (const auto& row : {std::pair("requestVCWithPerson:properties:conference:", Kind::invitation),
                            std::pair("respondToVCInvitationWithPerson:properties:conference:", Kind::response),
                            std::pair("cancelVCRequestWithPerson:properties:conference:reason:", Kind::cancel),
                            std::pair("sendCounterProposalToPerson:properties:conference:", Kind::counterProposal)})
        addOperation(row.first, [this, kind = row.second](const Arguments& given) {
            Signal signal{kind, given.text(2), given.get<Dictionary>(1)};
            if (!given[3].isNull()) signal.properties["reason"] = given[3];
            send(signal, given.text(0));
        });
    for (const auto& row : {std::pair("relay:sendInitateRequest:toPerson:", Kind::relayInitiate),
                            std::pair("relay:sendUpdate:toPerson:", Kind::relayUpdate),
                            std::pair("relay:sendCancel:toPerson:", Kind::relayCancel)})
        addOperation(row.first, [this, kind = row.second](const Arguments& given) {
            send({kind, given.text(0), given.get<Dictionary>(1)}, given.text(2));
        });
    addOperation("sendVCUpdate:toPerson:conference:", [this](const Arguments& given) {
        send({Kind::update, given.text(2), {}, given.get<Bytes>(0)}, given.text(1));
    });
    addOperation("sendAVMessageToPerson:sessionID:type:userInfo:conference:", [this](const Arguments& given) {
        send({Kind::message,
              given.text(4),
              given.get<Dictionary>(3),
              {},
              given.get<std::uint32_t>(1),
              given.get<std::uint32_t>(2)},
             given.text(0));
    });
}

VisaviSession::Conference& VisaviSession::conferenceFor(const Signal& signal, const std::string& person,
                                                        const std::string& ownAddress) {
    const auto found = std::ranges::find_if(
        conferences_, [&](const Conference& any) { return any.id == signal.conference && any.person == person; });
    if (found != conferences_.end()) return *found;
    if (conferences_.size() >= conferencesMax) conferences_.pop_front();
    return conferences_.emplace_back(
        Conference{signal.conference, person, ownAddress, signal.properties.get("audioOnly", false)});
}

Broadcaster VisaviSession::listenersOf(const Conference& conference) const {
    return conference.isAudio ? hub_.daemon.broadcasterForACConferenceListenersWithMessageContext()
                              : hub_.daemon.broadcasterForAVConferenceListenersWithMessageContext();
}

void VisaviSession::send(const Signal& signal, const std::string& typedPerson) {
    const std::string person = plainHandle(typedPerson);
    Conference& conference = conferenceFor(signal, person, addressForNewChatWith(person));
    const Result<std::string> posted = loginStatus() == LoginStatus::loggedIn
                                           ? post(recordFields::encode(signal), person, conference.ownAddress,
                                                  {{QDNSendMessageOptionTimeoutKey, signalLifeSeconds}})
                                           : posixError(posix::networkDown);
    if (signal.kind != Signal::Kind::invitation) return;
    conference.invitation = posted.valueOr("");
    if (!posted)
        listenersOf(conference)
            .send("account:conference:invitationSentSuccessfully:", account.accountID, conference.id, false);
}

void VisaviSession::didSendWithSuccess(QDNService&, const Account&, const std::string& identifier, bool success,
                                       const Error&, const QDNMessageContext&) {
    const auto conference = std::ranges::find(conferences_, identifier, &Conference::invitation);
    if (conference == conferences_.end()) return;
    conference->invitation.clear();
    listenersOf(*conference)
        .send("account:conference:invitationSentSuccessfully:", account.accountID, conference->id, success);
}

Result<void> VisaviSession::take(const Incoming& incoming) {
    using Kind = Signal::Kind;
    const auto signal = recordFields::decode<Signal>(incoming.message);
    if (signal.kind == Kind::none || signal.kind > Kind::relayCancel || !isProperName(signal.conference) ||
        !IMDAccount::canKeep(signal.properties))
        return dropAsMalformed(incoming);
    const bool isStale = hub_.program.engine.wallTime().secondsSince(incoming.takenAtByOurClock) > signalLifeSeconds;
    (void)hub_.blocked.readContacts();
    if (isStale || hub_.blocked.blocksAddress(incoming.from)) {
        record(isStale ? "a signal that came too late" : "a signal from a blocked address");
        return {};
    }

    const Broadcaster told = listenersOf(conferenceFor(signal, incoming.from, incoming.to));
    const std::string &accountID = account.accountID, &id = signal.conference, &from = incoming.from;
    const auto tell = [&](ListenerMessage<4> message) { told.send(message, accountID, id, from, signal.properties); };
    const auto relay = [&](ListenerMessage<4> message) { told.send(message, accountID, id, signal.properties, from); };
    switch (signal.kind) {
        case Kind::none: break;
        case Kind::invitation: tell("account:conference:receivedInvitationFrom:properties:"); break;
        case Kind::response: tell("account:conference:receivedResponseToInvitationFrom:properties:"); break;
        case Kind::cancel: tell("account:conference:receivedCancelInvitationFrom:properties:"); break;
        case Kind::counterProposal: tell("account:conference:receivedCounterProposalFrom:properties:"); break;
        case Kind::update:
            told.send("account:conference:receivedUpdateFrom:data:", accountID, id, from, signal.data);
            break;
        case Kind::message:
            told.send("account:conference:receivedAVMessage:from:sessionID:userInfo:", accountID, id, signal.type, from,
                      signal.sessionID, signal.properties);
            break;
        case Kind::relayInitiate: relay("account:relay:handleInitate:fromPerson:"); break;
        case Kind::relayUpdate: relay("account:relay:handleUpdate:fromPerson:"); break;
        case Kind::relayCancel: relay("account:relay:handleCancel:fromPerson:"); break;
    }
    return {};
}
