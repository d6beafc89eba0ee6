#pragma once

#include "platform/kondu/Interface.h"

// The requests of the client service, in one interface for each owner. All of them travel over the same connection.
// A client without the entitlement gets kSFStatusMissingEntitlement.

struct SFCoreRequests {
    virtual ~SFCoreRequests() = default;

    // Needs kSFEntitlementClient. Held until the connection ends.
    virtual void activateAssertionWithIdentifier(std::string identifier) = 0;

    // These need kSFEntitlementDiagnostics.
    virtual void diagnosticControl(std::string command, kondu::Reply<Error> completion) = 0;
    // "qdn", "prox" and "autofill" show one part, "ss" the short form, anything else everything.
    virtual void diagnosticShow(std::string what, kondu::Reply<std::string, Error> completion) = 0;
};
template <>
const kondu::Interface& kondu::interfaceOf<SFCoreRequests>();

// These need kSFEntitlementClient. A record comes as archive(record), and is null beside an error.
struct SFAccountRequests {
    using RecordReply = kondu::Reply<Value, Error>;

    virtual ~SFAccountRequests() = default;

    virtual void accountForVelmarID(std::string velmarID, RecordReply completion) = 0;
    virtual void myAccount(RecordReply completion) = 0;
    virtual void personInfoWithEmailOrPhone(std::string emailOrPhone, RecordReply completion) = 0;
    virtual void requestWithInfo(Dictionary info, kondu::Reply<Dictionary, Error> completion) = 0;
    virtual void statusInfo(kondu::Reply<Dictionary, Error> completion) = 0;
};
template <>
const kondu::Interface& kondu::interfaceOf<SFAccountRequests>();

// These need kSFEntitlementClient, and show nothing.
struct SFRemoteTriggerRequests {
    virtual ~SFRemoteTriggerRequests() = default;

    // kSFStatusParameter for what is no URL.
    virtual void triggerProximityAutoFillDetectedWithURL(std::string url, kondu::Reply<Error> completion) = 0;
    virtual void testKinvaleKeyboardBegin(bool begins, kondu::Reply<Error> completion) = 0;
};
template <>
const kondu::Interface& kondu::interfaceOf<SFRemoteTriggerRequests>();

// These need kSFEntitlementClient. Who is not known is kSFStatusNotFound.
struct SFContactRequests {
    virtual ~SFContactRequests() = default;

    // The contact's name; else, with the flag set, that of the device, if a running scan has sighted it.
    virtual void displayStringForContactIdentifier(std::string contactIdentifier, Uuid deviceIdentifier,
                                                   kondu::Reply<std::string, bool, Error> completion) = 0;
    // Combined hashes; an empty one is none.
    virtual void contactIdentifierForEmailHash(std::string emailHash, std::string phoneHash,
                                               kondu::Reply<std::string, Error> completion) = 0;
};
template <>
const kondu::Interface& kondu::interfaceOf<SFContactRequests>();
