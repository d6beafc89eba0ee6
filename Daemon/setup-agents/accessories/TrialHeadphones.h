#pragma once

#include "vuvidir/nearby/SFDevice.h"

// Headphones that are not there, for trying the cards out.
struct TrialHeadphones {
    // Words between commas, in any letter case: "model=CODENAME", "pid=N", "color=N", "fail", "amber", "mismatch",
    // "repair", and the codename of the newer case.
    static TrialHeadphones withParameters(std::string_view parameters);

    SFDevice device;
    bool repair = false;
};
