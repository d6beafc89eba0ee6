#pragma once

#include "platform/qdn/CourierProtocol.h"
#include "platform/qdn/Roster.h"

class Random;

namespace qdn {

// Makes one envelope for each destination out of the common one and the options, or refuses the send.
Result<std::vector<ether::Envelope>> addressEnvelopes(ether::Envelope common,
                                                      const std::vector<std::string>& destinations,
                                                      const Dictionary& options, Roster& roster, Random& random);

double timeoutSecondsIn(const Dictionary& options);

}  // namespace qdn
