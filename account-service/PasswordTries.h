#pragma once

#include <map>
#include <string>

#include "platform/queues/Time.h"

// Slows guessing down: after three wrong passwords in a row an account takes the next try from there only after a
// pause, which doubles with each further one. For one queue.
class PasswordTries {
public:
    // The account's name, and the network address of whoever tries: nobody else has to wait for him.
    using Guesser = std::pair<std::string, std::string>;

    bool mustWait(const Guesser& guesser, Instant now) const;
    void count(const Guesser& guesser, bool wasRight, Instant now);

private:
    struct Wrong {
        int count = 0;
        Duration pause{};
        Instant last;
    };
    std::map<Guesser, Wrong> wrong_;
};
