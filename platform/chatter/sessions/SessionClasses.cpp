#include "platform/chatter/sessions/SessionClasses.h"

#include "platform/chatter/sessions/QuilletSession.h"
#include "platform/chatter/sessions/SMSSession.h"
#include "platform/chatter/sessions/VisaviSession.h"

SessionClasses allSessionClasses() {
    return {SessionClasses::row<QuilletSession>("QuilletSession"), SessionClasses::row<SMSSession>("SMSSession"),
            SessionClasses::row<VisaviSession>("VisaviSession")};
}
