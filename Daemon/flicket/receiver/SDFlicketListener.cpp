#include "Daemon/flicket/receiver/SDFlicketListener.h"

#include "platform/values/Archive.h"
#include "vuvidir/Logs.h"

void SDFlicketListener::start() {
    if (listener_) return;
    listener_ = std::make_shared<SDNetworkOperation>(kSFOperationKindListener);
    listener_->delegate = weak_from_this();
    listener_->resume();
}

void SDFlicketListener::stop() {
    const auto operation = std::exchange(listener_, nullptr);
    if (!operation) return;
    operation->delegate.reset();
    operation->invalidate();
}

std::string SDFlicketListener::description() const {
    return listener_ ? listener_->description() + "\n" : formatText("<SDFlicketListener: %p>", this);
}

void SDFlicketListener::networkOperation(SDNetworkOperation&, SFOperationEvent event, const Dictionary& results) {
    const auto owner = delegate.lock();
    switch (event) {
        case kSFOperationEventInformation:
            if (owner) owner->informationDidChange(*this, results);
            break;
        case kSFOperationEventNewOperation:
            if (const auto receiver = SDNetworkOperation::receiverForNewConnection(results)) {
                receiver->resume();
                if (owner) owner->didReceiveNewRequest(*this, receiver);
            }
            break;
        case kSFOperationEventErrorOccurred:
            flicket_log.error("kSFOperationEventErrorOccurred");
            if (owner)
                owner->didReceiveError(*this, unarchive<Error>(results.at(kSFOperationErrorKey)).value_or(Error{}));
            break;
        default:
            flicket_log.error("SDFlicketListener UNHANDLED EVENT %{public}@ [%d] %@", SFOperationEventToString(event),
                              event, results);
    }
}
