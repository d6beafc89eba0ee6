#pragma once

// The start of the helper that serves the message store, and ends its unprotected file after the first unlock.
void keepwellMain();
