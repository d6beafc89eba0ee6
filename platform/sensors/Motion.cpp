/*
 * Writes an acceleration or an activity as one line of text, with the activity's flags as 0 or 1.
 */
#include "platform/sensors/Motion.h"

#include "platform/log/Log.h"

namespace motion {

std::string Acceleration::description() const { return formatText("x:%f, y:%f, z:%f", x, y, z); }

std::string Activity::description() const {
    return formatText("%@, confidence %d, stationary %d, walking %d, running %d, in a vehicle %d, cycling %d",
                      startDate, confidence, stationary, walking, running, inVehicle, cycling);
}

}  // namespace motion
