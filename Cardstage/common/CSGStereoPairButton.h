#pragma once

#include "platform/ui/View.h"

// The round button of one speaker of a pair, an element of the kind "disc". The renderer highlights it under a finger;
// its controller does so for the one that was chosen.
class CSGStereoPairButton : public ui::Button {
public:
    using Button::Button;

    bool isHighlighted() const { return get("highlighted") == true; }
    void setHighlighted(bool highlighted) const { set("highlighted", highlighted); }
};
