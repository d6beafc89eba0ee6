#pragma once

#include "platform/ui/View.h"

// A button that dims while it is pressed. The renderer does that for a finger; this is for a controller that presses.
class CSGHighlightButton : public ui::Button {
public:
    using Button::Button;

    void setHighlighted(bool highlighted) const { setAlpha(highlighted ? 0.5 : 1.0); }
};
