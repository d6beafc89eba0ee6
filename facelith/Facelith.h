#pragma once

// The renderer: a viewer of the screen that draws it in a window or as a picture. It holds no state of its own, and
// ends 3 s after it last had something to do.
void startFacelith();
