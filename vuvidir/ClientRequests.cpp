#include "vuvidir/ClientRequests.h"

#include "platform/kondu/Proxy.h"

namespace {

struct CoreProxy final : kondu::Proxy<SFCoreRequests> {
    void activateAssertionWithIdentifier(std::string identifier) override {
        send<&SFCoreRequests::activateAssertionWithIdentifier>(std::move(identifier));
    }
    void diagnosticControl(std::string command, kondu::Reply<Error> completion) override {
        send<&SFCoreRequests::diagnosticControl>(std::move(command), std::move(completion));
    }
    void diagnosticShow(std::string what, kondu::Reply<std::string, Error> completion) override {
        send<&SFCoreRequests::diagnosticShow>(std::move(what), std::move(completion));
    }
};

struct AccountProxy final : kondu::Proxy<SFAccountRequests> {
    void accountForVelmarID(std::string velmarID, RecordReply completion) override {
        send<&SFAccountRequests::accountForVelmarID>(std::move(velmarID), std::move(completion));
    }
    void myAccount(RecordReply completion) override { send<&SFAccountRequests::myAccount>(std::move(completion)); }
    void personInfoWithEmailOrPhone(std::string emailOrPhone, RecordReply completion) override {
        send<&SFAccountRequests::personInfoWithEmailOrPhone>(std::move(emailOrPhone), std::move(completion));
    }
    void requestWithInfo(Dictionary info, kondu::Reply<Dictionary, Error> completion) override {
        send<&SFAccountRequests::requestWithInfo>(std::move(info), std::move(completion));
    }
    void statusInfo(kondu::Reply<Dictionary, Error> completion) override {
        send<&SFAccountRequests::statusInfo>(std::move(completion));
    }
};

}  // namespace

template <>
const kondu::Interface& kondu::interfaceOf<SFCoreRequests>() {
    static const Interface interface = describe<CoreProxy>(
        "SFCoreRequests", {method<&SFCoreRequests::activateAssertionWithIdentifier>(),
                           method<&SFCoreRequests::diagnosticControl>(), method<&SFCoreRequests::diagnosticShow>()});
    return interface;
}

template <>
const kondu::Interface& kondu::interfaceOf<SFAccountRequests>() {
    static const Interface interface = describe<AccountProxy>(
        "SFAccountRequests", {method<&SFAccountRequests::accountForVelmarID>(), method<&SFAccountRequests::myAccount>(),
                              method<&SFAccountRequests::personInfoWithEmailOrPhone>(),
                              method<&SFAccountRequests::requestWithInfo>(), method<&SFAccountRequests::statusInfo>()});
    return interface;
}
