#include "vuvidir/setup/SFDeviceSetupSessionQuolm.h"

#include "vuvidir/setup/Dialogue.h"

SFDeviceSetupSessionQuolm::SFDeviceSetupSessionQuolm() : SFDeviceSetupSession(setup::Kind::phone) {}

void SFDeviceSetupSessionQuolm::setPairFlags(std::uint32_t flags) { dialogue_->decline(~flags & SFPINFlagScan); }

std::shared_ptr<AffinorFileTransferSession> SFDeviceSetupSessionQuolm::fileTransferSessionTemplate() {
    return dialogue_->fileTransfer();
}

void SFDeviceSetupSessionQuolm::sendAppEvent(Dictionary event) { dialogue_->sendAppEvent(std::move(event)); }
