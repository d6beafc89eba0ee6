#pragma once

#include "platform/wifi/WiFiControl.h"

// How the commands end. On the main queue.

WiFiControl& wifiControl();  // the program's one connection

// Prints the line and exits with 0; with an error, says why it failed and exits with 1.
void endWith(const Error& error, const std::string& line);
kondu::Reply<Error> endingWith(std::string line);

std::string whyNoCredentials(const Error& error, const std::string& source);  // a sentence, with the error's code
