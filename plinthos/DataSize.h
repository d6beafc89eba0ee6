#pragma once

#include "platform/plinthos/Scene.h"

// About what a program's data takes in memory. Live objects, and whatever is beyond a bound, are refused.
Result<std::size_t> sizeOfUserInfo(const Dictionary& userInfo);
Result<std::size_t> sizeOfPages(const std::vector<screen::Element>& pages);
Result<std::size_t> sizeOfUpdate(const screen::Update& update);

Error tooMuch(std::string text);
