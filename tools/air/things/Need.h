#pragma once

#include "tools/air/things/Body.h"

namespace things {

// The action that a thing advertises. When it has what it needed it goes on advertising, and says so. The lines `done`
// and `again` end and renew the need.
class Need {
public:
    enum class Stage { open, beingMet, met };  // only an open need is advertised as one

    // `what` follows "needs": "to be set up". The fields name the action, and what the thing is.
    Need(Body& body, std::string what, Dictionary fields);

    Result<void> renew() { return announce(Stage::open); }
    Result<void> end() { return announce(Stage::met); }

    bool stands() const { return stage_ == Stage::open; }
    Stage stage() const { return stage_; }
    void setStage(Stage stage) { *advertise(stage); }  // without a word; once it has been on the air

private:
    Result<void> advertise(Stage stage);
    Result<void> announce(Stage stage);

    Body& body_;
    const std::string what_;
    Dictionary fields_;
    Stage stage_ = Stage::met;
};

}  // namespace things
