#pragma once

#include "platform/chatterbase/Broadcaster.h"
#include "platform/chatterbase/Capabilities.h"

struct ParentalControlsProtocol;

// What sessions and request handlers ask of the messaging daemon. For the main queue. A service is given by its
// internal name; an empty name, listener ID or context is none.
class IMDaemonProtocol {
public:
    using Context = const IMMessageContext&;

    virtual ~IMDaemonProtocol() = default;

    // All listeners.
    virtual Broadcaster broadcasterWithMessageContext(Context context = {}) = 0;
    // Those with this ID that may see the service.
    virtual Broadcaster broadcasterWithID(const std::string& listenerID, const std::string& service,
                                          Context context) = 0;
    Broadcaster broadcasterWithID(const std::string& listenerID, Context context = {});
    Broadcaster broadcasterForService(const std::string& service, Context context = {});
    // Those with any bit of the mask. What is meant for the messages app or a call app waits for it in a queue, and
    // may launch it.
    virtual Broadcaster broadcasterForListenersWithCapabilities(Capabilities mask, Context context = {}) = 0;
    virtual Broadcaster broadcasterForListenersWithCapabilities(Capabilities mask, const std::string& service,
                                                                Context context) = 0;
    Broadcaster broadcasterForChatListenersWithMessageContext(Context context = {});
    // Chat listeners (or their queue) and database observers, each once.
    virtual Broadcaster broadcasterForChatDatabaseListenersWithMessageContext(Context context = {}) = 0;
    Broadcaster broadcasterForPaginatedChatRegistryListenersWithMessageContext(Context context = {});
    Broadcaster broadcasterForAVInvitationListenersWithMessageContext(Context context = {});
    Broadcaster broadcasterForAVConferenceListenersWithMessageContext(Context context = {});
    Broadcaster broadcasterForACConferenceListenersWithMessageContext(Context context = {});

    enum class Deliver { no, yes };
    virtual void emptyBroadcasterInvocationQueue(Deliver deliver, Capabilities mask, Context context = {}) = 0;
    virtual bool shouldQueueBroadcasterInvocationsForCapability(Capabilities mask) const = 0;
    virtual void launchListenerForCapability(Capabilities mask) = 0;
    virtual void postSetupToAllListeners() = 0;

    virtual bool hasListeners() const = 0;
    virtual bool hasMessagesListener() const = 0;
    virtual bool haveAnyListenersWithCap(Capabilities mask) const = 0;
    bool hasChatListeners() const { return haveAnyListenersWithCap(kCHBListenerCapChats); }
    bool hasStatusManagingListeners() const { return haveAnyListenersWithCap(kCHBListenerCapManageStatus); }

    virtual const Dictionary& properties() const = 0;
    virtual const Dictionary& persistentProperties() const = 0;
    const Value& valueOfProperty(std::string_view name) const { return properties().at(name); }
    const Value& valueOfPersistentProperty(std::string_view name) const { return persistentProperties().at(name); }
    virtual void _setValueOfPersistentProperty(const Value& value, const std::string& name) = 0;  // null clears it

    virtual CallCapabilities vcCapabilities() const = 0;
    virtual CallCapabilities vcCapabilitiesForListenerID(const std::string& listenerID) const = 0;

    virtual bool isSetup() const = 0;
    virtual ParentalControlsProtocol& parentalControls() = 0;

    // That of the request which is being forwarded to a session; else empty.
    IMMessageContext currentMessageContext;
};

// The running program's daemon.
IMDaemonProtocol& sharedDaemon();
