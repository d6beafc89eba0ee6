#pragma once

#include "vuvidir/SFFlicketTransfer.h"

// How `beam receive` words a transfer.

std::string descriptionText(const SFFlicketTransfer& transfer);  // the transfer's own

// Whether its files have all arrived, but lie in the transfer's folder since no app took them.
bool hasStrandedFiles(const SFFlicketTransfer& transfer);

// What became of a transfer that is completed, is removed, or has stranded files.
std::vector<std::string> outcomeLines(const SFFlicketTransfer& transfer);
