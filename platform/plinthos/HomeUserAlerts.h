#pragma once

#include <list>

#include "platform/alerts/UserAlerts.h"
#include "platform/kondu/Connection.h"

// User alerts on the home screen, for a program with plinthos::alertsEntitlement:
// `program.publish<UserAlerts>(std::make_shared<HomeUserAlerts>(...))`. They go with the program; when the home
// process ends, their answer is "dismissed".
class HomeUserAlerts final : public UserAlerts {
public:
    enum class StartsHomeProcess { no, yes };  // no: while none runs, show() fails with POSIX 45

    explicit HomeUserAlerts(StartsHomeProcess starts) : starts_(starts) {}

    Result<void> show(const UserAlert& alert, UserAlert::Answered answered) override;
    void withdraw(std::string_view identifier) override;

private:
    struct Shown {
        std::string identifier;
        std::shared_ptr<kondu::Connection> connection;
    };

    const StartsHomeProcess starts_;
    std::list<Shown> shown_;
    Lifetime lifetime_;
};
