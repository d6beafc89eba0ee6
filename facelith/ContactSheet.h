#pragma once

#include <string>
#include <vector>

// `facelith SHEET.png SCREEN.plist...` needs no device. It draws each saved screen in every look, as a row of the sheet
// and as a picture of its own beside the screen's file, and prints the flaws that it finds. Answers the exit status.
int drawContactSheet(const std::vector<std::string>& arguments);
