#pragma once

#include <deque>

#include "platform/queues/Program.h"
#include "tools/cli/Terminal.h"

// The terminal of tests: publish it as the program's Terminal. Answers appear in the output, as they do in a log.
class ScriptedTerminal final : public Terminal {
public:
    // From the test's body, also before the question. Nothing stands for the end of the input.
    void type(std::optional<std::string> line) {
        lines_.push_back(std::move(line));
        deliver();
    }
    std::string takeOutput() { return std::exchange(output_, {}); }  // with what went to standard error

    bool showsStatus() const override { return false; }

private:
    void write(std::string_view text) override { output_ += text; }
    void writeError(std::string_view text) override { output_ += text; }
    bool inputIsTyped() const override { return false; }
    void dropTypedInput() override {}
    void readLine(Answer done) override {
        queue_ = Program::current().mainQueue;
        reader_ = std::move(done);
        deliver();
    }

    void deliver() {
        if (!reader_ || lines_.empty()) return;
        queue_->async([reader = std::exchange(reader_, nullptr), line = lines_.front()] { reader(line); });
        lines_.pop_front();
    }

    std::string output_;
    std::deque<std::optional<std::string>> lines_;
    std::shared_ptr<Queue> queue_;
    Answer reader_;
};
