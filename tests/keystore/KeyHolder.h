#pragma once

// Lets a scenario use a device's key store as a daemon would. Each line of standard input is a command with its
// arguments in hexadecimal, and is answered by a line with the status and, also in hexadecimal, the output.
// It works on one session and one context: those that it has opened last.
void startKeyHolder();
