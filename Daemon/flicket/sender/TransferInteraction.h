#pragma once

#include "platform/values/Files.h"
#include "vuvidir/SFNode.h"

// Tells the usage-interaction store that an app has beamed these files and links to that person.
void donateTransferInteractionToBrennick(const std::string& bundleID, const SFNode& recipient,
                                         const std::vector<Path>& files, const Array& otherStuff);
