#include "Daemon/kinhop/ActivityRecords.h"

#include "Daemon/kinhop/KinhopLog.h"

std::string SDActivityRequestRecord::commonDescription() const {
    return (linkClient ? formatText("linkClient: <%@>, ", linkClient) : "") +
           formatText(
               "message/requestIdentifier:%@, deviceIdentifier:%@, requestCreated:%@, hasCompletionHandler:%@, "
               "_timeoutTimer:%@, error:%@",
               requestIdentifier, deviceIdentifier, requestCreatedDate, kinhop::yesOrNo(completionHandler != nullptr),
               timeoutTimer && timeoutTimer->armed() ? "armed" : "(null)", error);
}

std::string SDActivityEncryptionKeyRequestRecord::description() const {
    return formatText("<%@: %p, previousKeyIdentifier:%@, %@>", "SDActivityEncryptionKeyRequestRecord", this,
                      previousKeyIdentifier, commonDescription());
}

std::string SDActivityPayloadRequestRecord::description() const {
    return formatText("<%@: %p, advertisementPayload:%@, command:%@, %@>", "SDActivityPayloadRequestRecord", this,
                      SFHexStringForData(advertisementPayload), command, commonDescription());
}

std::string SDActivityPayloadReplyRecord::description() const {
    return formatText(
        "<%@: %p, messageIdentifier:%@, requestIdentifier:%@, activityIdentifier:%@, deviceIdentifier:%@>",
        "SDActivityPayloadReplyRecord", this, messageIdentifier, requestIdentifier, activityIdentifier,
        deviceIdentifier);
}
