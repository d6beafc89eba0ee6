#include "vuvidir/setup/SFSystemSession.h"

#include "vuvidir/Errors.h"

void SFSystemSession::activate() {
    if (invalidated()) return;
    session_.dispatchQueue = dispatchQueue;
    session_.peerDevice = peerDevice;
    session_.serviceIdentifier = SFServiceIdentifierSystem;
    session_.errorHandler = [this](const Error& error) { failure_ = error; };
    session_.activateWithCompletion(session_.errorHandler);
}

void SFSystemSession::installProfileWithData(Bytes profile, Completion completion) {
    if (invalidated()) return;
    const auto refuse = [&](SFStatus status) { later([=, this] { tell(completion, SFStatusError(status)); }); };
    if (profile.size() > SFProfileSizeMax) return refuse(kSFStatusTooLarge);
    if (transfer_ && transfer_->isRunning()) return refuse(kSFStatusInUse);

    transfer_.emplace(dispatchQueue, [this](Dictionary piece, const Completion& taken) {
        session_.sendRequest({}, std::move(piece), [this, taken](const Error& error, const auto&, const auto&) {
            taken(error && failure_ ? failure_ : error);
        });
    });
    transfer_->completionHandler = std::move(completion);
    transfer_->activate();
    transfer_->addItem({.filename = "profile", .content = std::move(profile)});
    transfer_->finish();
}

void SFSystemSession::stopped() {
    session_.invalidate();
    transfer_.reset();
}
