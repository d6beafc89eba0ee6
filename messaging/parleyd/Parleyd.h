#pragma once

// The start function of parleyd: it hears the signals, and makes the daemon.
void daemonMain();
