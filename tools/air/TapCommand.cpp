#include "tools/air/TapCommand.h"

#include <cmath>
#include <cstdio>

#include "platform/ether/TapMessages.h"
#include "platform/log/Log.h"
#include "platform/queues/Timer.h"
#include "platform/values/Text.h"
#include "tools/air/Onlooker.h"
#include "tools/cli/Commands.h"
#include "tools/cli/Terminal.h"

namespace {

std::string timeOfDay(Date date) {
    const std::int64_t milliseconds = std::llround(date.since1970 * 1000);
    return cli::localTime({milliseconds / 1000.0}, "%H:%M:%S") + formatText(".%03d", milliseconds % 1000);
}

std::string lineFor(const ether::tap::Carried& carried) {
    std::vector<std::string> cells{timeOfDay(carried.time),
                                   carried.fromName,
                                   carried.toName,
                                   std::string(ether::serviceName(carried.service)),
                                   carried.topic,
                                   carried.type,
                                   std::to_string(carried.size)};
    if (carried.payload) cells.push_back(toHex(*carried.payload));
    for (std::string& cell : cells)
        if (cell.empty()) cell = "-";
    return join(cells, "  ");
}

// Says how it fares on standard error, so that the output has only what was carried. Lives on the main queue.
class Tap {
public:
    explicit Tap(ether::tap::Listen wish)
        : client_(ether::ServiceID::tap, Program::current().mainQueue,
                  {.connected = [this, wish] { client_.send(wish); },
                   .received = [this](const ether::Frame& frame) { received(frame); },
                   .lost = [this](const Error& error) { lost(error); }},
                  ether::onlookerLine()) {
        limit_.arm(onlookerPatience);
    }

private:
    enum class State { starting, listening, waiting };

    void received(const ether::Frame& frame) {
        if (const auto carried = frame.as<ether::tap::Carried>()) Terminal::current()->print(lineFor(*carried));
        if (!frame.as<ether::tap::Listening>()) return;
        state_ = State::listening;
        limit_.cancel();
        std::fputs("Listening. Ctrl-C ends.\n", stderr);
    }

    void lost(const Error& error) {
        if (state_ == State::starting) return Terminal::current()->fail(neighbourhoodOutOfReach(error));
        if (std::exchange(state_, State::waiting) == State::listening)
            std::fputs("The neighbourhood was lost.\n", stderr);
    }

    State state_ = State::starting;
    Timer limit_{Program::current().mainQueue, [] { Terminal::current()->fail("the neighbourhood does not answer"); }};
    ether::Client client_;
};

}  // namespace

Result<void> tapCommand(Arguments arguments) {
    const ether::tap::Listen wish{takeFlag(arguments, "--payloads")};
    TRY(cli::operands(arguments, 0));
    Program::current().publish<Tap>(std::make_shared<Tap>(wish));
    return {};
}
