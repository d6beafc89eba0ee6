#pragma once

#include "platform/ether/Client.h"
#include "platform/ether/DirectoryMessages.h"
#include "platform/queues/Program.h"

inline constexpr Duration onlookerPatience = 15s;  // etherd needs no time to start

// Asks the neighbourhood, in no device's name, and waits for each answer. Keeps it up while it lives.
class Onlooker {
public:
    ~Onlooker();

    template <ether::Message Answer>
    Result<Answer> ask(ether::ServiceID service, const ether::Message auto& request) {
        const ether::Frame frame =
            TRY(exchange(service, [request](ether::Client& client) { return client.send(request); }));
        if (std::optional<Answer> answer = frame.as<Answer>(); answer && answer->refusal.empty())
            return std::move(*answer);
        return posixError(posix::invalidArgument,
                          frame.fields.get("refusal", "the neighbourhood's answer makes no sense"));
    }
    Result<ether::Layout> askDirectory(const ether::Message auto& request) {
        return TRY(ask<ether::directory::Answer>(ether::ServiceID::directory, request)).layout;
    }

    // The identifiers of the devices with these names or identifiers. One that is just starting gets a moment to come.
    Result<std::vector<ether::DeviceID>> resolve(const std::vector<std::string>& names);

private:
    Result<ether::Frame> exchange(ether::ServiceID service, std::function<bool(ether::Client&)> send);

    const std::shared_ptr<Queue> queue_ = Program::current().makeQueue("onlooker");
    const std::shared_ptr<ether::ProgramLine> line_ = ether::onlookerLine();
    std::unique_ptr<ether::Client> client_;  // of the latest request
};

Error neighbourhoodOutOfReach(const Error& cause);
