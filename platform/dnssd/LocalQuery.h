#pragma once

#include <cstdint>
#include <string>
#include <vector>

// Asks the responders of this machine for the records of that type under a name, of which these are the labels; the
// last is empty. They answer to all.
//
// A responder keeps quiet towards an address that has just listed the answer as known, and all devices of a machine
// share their addresses. Who begins to ask a moment after another therefore gets no answer, nor to its repetitions,
// which keep that distance. So this one question comes from an address that no other uses.
void askThisMachine(const std::vector<std::string>& name, std::uint16_t recordType);
