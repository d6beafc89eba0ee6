#pragma once

#include "platform/kondu/Connection.h"
#include "platform/launch/NotifyName.h"

namespace plinthos {

// A connection to each life of the home process, made without starting one. Belongs to its queue.
class StandingLine {
public:
    // `opened` sets each new connection up and makes its first call. `lost` comes after its failed replies.
    StandingLine(std::string service, std::shared_ptr<Queue> queue, std::function<void(kondu::Connection&)> opened,
                 Task lost);
    ~StandingLine();

    std::shared_ptr<kondu::Connection> ifRunning();  // nullptr: no home process runs or is being started
    std::shared_ptr<kondu::Connection> starting();

private:
    void lose();

    const std::string service_;
    const std::shared_ptr<Queue> queue_;
    const std::function<void(kondu::Connection&)> opened_;
    const Task lost_;
    const NotifyName started_;
    std::shared_ptr<kondu::Connection> connection_;
    std::uint64_t life_ = 0;  // the count of starts to which the connection belongs
    Subscription starts_;
    Lifetime lifetime_;
};

}  // namespace plinthos
