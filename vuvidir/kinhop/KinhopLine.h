#pragma once

#include "platform/kondu/Connection.h"

// A client's connection to one of conveyd's per-feature services, through restarts of the daemon. Lives on its queue,
// where the handlers come; they may destroy it.
class KinhopLine {
public:
    struct Handlers {
        Task established;                         // each time: say what you want
        Task interrupted;                         // the daemon was lost, and is being asked again
        std::function<void(const Error&)> ended;  // the device does not have the service; nothing follows
    };

    KinhopLine(std::string_view service, std::shared_ptr<kondu::Target> client, std::shared_ptr<Queue> queue,
               Handlers handlers);
    ~KinhopLine();

    bool isEstablished() const { return established_; }
    template <class Service>
    std::shared_ptr<Service> remote() const {
        return connection_->remote<Service>();
    }

private:
    // A daemon that dies just then refuses nothing.
    static constexpr int attemptsMax = 3;

    void establish();

    const std::shared_ptr<kondu::Connection> connection_;
    const Handlers handlers_;
    bool established_ = false;
    int attempts_ = 0;
    Lifetime lifetime_;
};
