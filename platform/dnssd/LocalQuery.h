#pragma once

#include <string_view>

// Asks the responders of this machine for their services of that type, such as "_flicket._tcp.". They answer to all.
//
// A responder keeps quiet towards an address that has just listed the answer as known, and all devices of a machine
// share their addresses. A browser that begins a moment after another therefore gets no answer, nor to its repetitions,
// which keep that distance. So this one question comes from an address that no other uses.
void askThisMachine(std::string_view type);
