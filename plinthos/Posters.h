#pragma once

#include <deque>
#include <list>

#include "platform/queues/Lifetime.h"
#include "platform/usernotes/NotificationProtocol.h"

// The notification centres that are connected, and the responses that wait for an app which is being launched.
class Posters {
public:
    Subscription attach(std::string bundleIdentifier, std::shared_ptr<usernotes::CenterObserver> center);

    void tellRemoved(const std::string& bundleIdentifier, const std::string& identifier);
    bool tell(const std::string& bundleIdentifier, const NotificationResponse& response);  // whether anybody hears
    void keepForNextCenter(std::string bundleIdentifier, NotificationResponse response);

private:
    std::list<std::pair<std::string, std::shared_ptr<usernotes::CenterObserver>>> centers_;
    std::deque<std::pair<std::string, NotificationResponse>> kept_;
    Lifetime lifetime_;
};
