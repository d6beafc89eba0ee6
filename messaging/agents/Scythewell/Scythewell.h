#pragma once

// The start of the helper that deletes old messages: a pass for each post that starts it or reaches it.
void scythewellMain();
