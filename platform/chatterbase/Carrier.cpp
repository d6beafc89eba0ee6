#include "platform/chatterbase/Carrier.h"

#include <algorithm>

#include "platform/chatterbase/DaemonFacts.h"
#include "platform/values/RecordFields.h"
#include "platform/values/Text.h"

IMCarrierSMSUtilities IMCarrierSMSUtilities::current(const Facts& facts) {
    return recordFields::decode<IMCarrierSMSUtilities>(facts.get(facts::carrier));
}

bool IMMMSPartCanBeSent(std::string_view mimeType, double, double width, double height) {
    const std::string type = lowerAscii(mimeType);
    if (type.starts_with("audio/")) return true;
    return (type == "image/jpeg" || type == "image/png" || type == "image/gif") &&
           std::max(width, height) <= IMCarrierSMSUtilities::restrictedLongerSideMax &&
           std::min(width, height) <= IMCarrierSMSUtilities::restrictedShorterSideMax;
}
