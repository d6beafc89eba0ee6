#pragma once

#include "tools/air/things/Body.h"

namespace things {

// The action that a thing advertises. When it has what it needed it goes on advertising, and says so. The lines `done`
// and `again` end and renew the need.
class Need {
public:
    // `what` follows "needs": "to be set up". The fields name the action, and what the thing is.
    Need(Body& body, std::string what, Dictionary fields);

    Result<void> renew() { return advertise(true); }
    Result<void> end() { return advertise(false); }
    bool stands() const;

private:
    Result<void> advertise(bool needs);

    Body& body_;
    const std::string what_;
    Dictionary fields_;
};

}  // namespace things
