#pragma once

// The program that shows a tablet's stylus in a pill over all cards. conveyd starts it by its service, drives it, and
// has it end when the screen goes off. On any other device it ends at once.
void pillglassMain();
