#pragma once

// The start of the helper that judges messages: which go as SMS instead, have waited too long, or have expired.
void postwrightMain();
