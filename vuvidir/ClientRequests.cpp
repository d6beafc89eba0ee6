#include "vuvidir/ClientRequests.h"

#include "platform/kondu/Proxy.h"

KONDU_INTERFACE(SFCoreRequests, "SFCoreRequests", (activateAssertionWithIdentifier), (diagnosticControl),
                (diagnosticShow))

KONDU_INTERFACE(SFAccountRequests, "SFAccountRequests", (accountForVelmarID), (myAccount), (personInfoWithEmailOrPhone),
                (requestWithInfo), (statusInfo))

KONDU_INTERFACE(SFRemoteTriggerRequests, "SFRemoteTriggerRequests", (triggerProximityAutoFillDetectedWithURL),
                (testKinvaleKeyboardBegin))

KONDU_INTERFACE(SFContactRequests, "SFContactRequests", (displayStringForContactIdentifier),
                (contactIdentifierForEmailHash))
