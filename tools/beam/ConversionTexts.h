#pragma once

#include "platform/values/Files.h"
#include "vuvidir/SFNode.h"

// How `beam send` words the conversion of photos and videos, which the daemon does.

std::vector<Path> filesToConvert(const std::vector<Path>& files, const SFNode& receiver);  // for any of its devices
std::string convertingText(const std::vector<Path>& files, const std::string& receiver);
std::vector<std::string> notConvertedLines(const Dictionary& results);
