#pragma once

#include "tools/air/things/Thing.h"

namespace things {

struct Kind {
    std::string_view word, usualName;
    std::string_view options, lines;  // for the help
    // Takes the options that it knows, and does nothing yet. One that is left over is refused.
    Made (*make)(Body& body, Arguments& options);
};

Result<const Kind*> kindNamed(std::string_view word);
std::string describeKinds();

// One thing with its body, from its arrival in the neighbourhood on. It takes the lines of the program's terminal.
class Simulation {
public:
    enum class TakesLines { no, yes };

    explicit Simulation(Body::Setting setting) : body(std::move(setting)) {}

    // What fails later goes to Terminal::fail().
    Result<void> start(const Kind& kind, Arguments options, TakesLines takesLines = TakesLines::yes);

    Body body;

private:
    void readLines();

    std::unique_ptr<Thing> thing_;
};

}  // namespace things
