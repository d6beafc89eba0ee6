#pragma once

#include <deque>

#include "platform/queues/Lifetime.h"
#include "platform/ui/View.h"

// Reveals a text step by step, by fading between two labels that lie over each other. Lives with its page, on the main
// queue.
class CSGTextAnimator {
public:
    const std::string& text() const { return attributedText_.text; }
    void setText(std::string text);  // none of it shows yet

    std::size_t displayEndIndex() const { return displayEndIndex_; }
    void setDisplayEndIndex(std::size_t characters);  // each call is one step, and none is skipped

    ui::Label label1, label2;

private:
    void _update();

    ui::AttributedText attributedText_;
    ui::Font font_;
    std::size_t displayEndIndex_ = 0;
    std::deque<std::size_t> changes_;
    ui::Label activeLabel_;
    bool busy_ = false;
    Lifetime lifetime_;
};
