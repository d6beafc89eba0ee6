#pragma once

#include "tools/cli/Terminal.h"

// The standard input, output and error of the process.
class StandardTerminal final : public Terminal {
public:
    bool showsStatus() const override;

private:
    void write(std::string_view text) override;
    void writeError(std::string_view text) override;
    bool inputIsTyped() const override;
    void dropTypedInput() override;
    void readLine(Answer done) override;

    bool outputLost_ = false;
};
