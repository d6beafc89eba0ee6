#pragma once

#include <map>
#include <string>

#include "platform/queues/Time.h"

// Slows guessing down: after three wrong passwords in a row an account takes the next try only after a pause, which
// doubles with each further one. For one queue.
class PasswordTries {
public:
    bool mustWait(const std::string& account, Instant now) const;
    void count(const std::string& account, bool wasRight, Instant now);

private:
    struct Wrong {
        int count = 0;
        Duration pause{};
        Instant last;
    };
    std::map<std::string, Wrong> wrong_;
};
