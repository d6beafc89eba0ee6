#include "vuvidir/SFRemoteAutoFillSessionHelper.h"

void SFRemoteAutoFillSessionHelper::activateWithCompletion(Completion completion) {
    if (invalidated()) return;
    daemon()->autoFillHelperActivate(line().exported<SFKonduInterface>(*this),
                                     guard([this, completion](const Error& error) { tell(completion, error); }));
}

void SFRemoteAutoFillSessionHelper::serverUserNotificationDidActivate(std::optional<Uuid> device) {
    if (!invalidated()) daemon()->autoFillHelperUserNotificationDidActivate(device, {});
}

void SFRemoteAutoFillSessionHelper::serverUserNotificationDidDismiss(Uuid device) {
    if (!invalidated()) daemon()->autoFillHelperUserNotificationDidDismiss(device, {});
}

void SFRemoteAutoFillSessionHelper::serverTryPIN(std::string pin) {
    if (!invalidated()) daemon()->autoFillHelperTryPIN(std::move(pin), {});
}

void SFRemoteAutoFillSessionHelper::serverDidPickUsername(std::string username, std::string password, Error error) {
    if (invalidated()) return;
    daemon()->autoFillHelperDidPickUsername(std::move(username), std::move(password), std::move(error), {});
}

void SFRemoteAutoFillSessionHelper::autoFillPairingSucceeded(bool succeeded, kondu::Reply<Error> completion) {
    if (!pairingResponseHandler) return completion({});
    tell(pairingResponseHandler, succeeded, std::move(completion));
}
