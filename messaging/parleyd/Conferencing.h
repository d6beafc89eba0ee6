#pragma once

#include "messaging/parleyd/Request.h"
#include "platform/queues/Timer.h"

class ListenerRegistry;

// Combines what the call apps can do just now with the user's settings and the parental controls, and tells the
// listeners and the sessions. Lives on the main queue; owned by the daemon.
class Conferencing {
public:
    Conferencing(IMDaemonProtocol& daemon, ListenerRegistry& listeners, Task refreshSessions);

    void setVCCapabilities(Request& request, CallCapabilities mask);

    CallCapabilities vcCapabilities() const;
    CallCapabilities vcCapabilitiesForListenerID(const std::string& listenerID) const;
    bool conferencingActive() const;

    bool shouldBlockMic() const { return isSet(kCHBDaemonPropertyBlockMicAvailability); }
    bool shouldBlockCamera() const { return isSet(kCHBDaemonPropertyBlockCameraAvailability); }
    bool shouldBlockQRV() const { return isSet(kCHBDaemonPropertyBlockQRVAvailability); }

    void tellListeners(const IMMessageContext& context = {}) const;  // each his own mask
    void refreshServiceCapabilities();                               // soon, and once for a burst of changes

private:
    bool isSet(std::string_view property) const;
    CallCapabilities _vcCapabilities() const;
    bool _conferencingAvailable() const;
    CallCapabilities published(CallCapabilities mask) const;
    void _reallyRefreshServiceCapabilities();

    IMDaemonProtocol& daemon_;
    ListenerRegistry& listeners_;
    const Task refreshSessions_;
    Timer pendingCapabilitiesRefresh_;
};
