#pragma once

#include "platform/ui/View.h"

// The constraint that places a card's bottom edge. Keyboard and finger both move it, so it is a sum.
class BottomMargin {
public:
    static constexpr double rest = 8;

    explicit BottomMargin(ui::View page) : page_(std::move(page)) { write(); }

    double constant() const { return rest + keyboard_ + drag_; }
    void setKeyboard(double height) { keyboard_ = height, write(); }
    void setDrag(double upwards) { drag_ = upwards, write(); }

private:
    void write() const {
        page_.set("bottomMargin", constant());
        page_.set("keyboardMargin", keyboard_);  // the renderer may draw a lower keyboard
    }

    const ui::View page_;
    double keyboard_ = 0, drag_ = 0;
};
