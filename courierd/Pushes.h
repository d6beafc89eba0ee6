#pragma once

#include "courierd/Part.h"
#include "platform/ether/Spool.h"
#include "platform/kondu/Listener.h"
#include "platform/queues/Backoff.h"

namespace courierd {

// Keeps each push for the delegate ports that have enabled its topic, and hands them over one at a time.
class Pushes final : public Part {
public:
    static Result<std::unique_ptr<Part>> open(Context& context);
    Pushes(Context& context, std::unique_ptr<ether::Spool> spool);

    bool isNeeded() const override { return !spool_->letters().empty(); }
    void accountChanged() override { dropUnwanted(); }

private:
    class Service;

    struct Port {
        std::shared_ptr<kondu::Connection> connection;
        bool busy = false;
    };

    void accept(const std::shared_ptr<kondu::Connection>& connection);
    void heard(const ether::Frame& frame);
    Result<void> take(const std::string& topic, const Dictionary& userInfo);
    void dropUnwanted();
    void proceed(const std::string& port);
    void finish(const std::string& port, const std::string& key);
    void recovered();

    Context& context_;
    const std::unique_ptr<ether::Spool> spool_;
    std::map<std::string, Port> ports_;
    std::vector<std::pair<std::string, std::string>> unfinished_;  // ports, and keys of what the disk has not let go
    const std::shared_ptr<kondu::Listener> listener_;
    ether::Client neighbourhood_;
    Backoff again_;  // for what could not be taken
    Subscription topicChanges_;
    Lifetime lifetime_;
};

}  // namespace courierd
