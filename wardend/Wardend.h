#pragma once

// wardend holds what must end with the program that has asked for it. It runs only while something is held.
void startWardend();
