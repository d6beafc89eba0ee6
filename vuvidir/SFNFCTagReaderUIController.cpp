/*
 * Asks the daemon to show the sheet, then waits for the sheet to connect to an anonymous listener
 * whose endpoint went with the request. Purpose and tag count are remembered until the sheet
 * reports its activation, and go straight to it afterwards. Refusal, timeout, loss and dismissal
 * lead to end(), which closes everything and reports once.
 */
#include "vuvidir/SFNFCTagReaderUIController.h"

#include "vuvidir/SetupRequests.h"

namespace {

constexpr Duration sheetActivationLimit = 30s;

}  // namespace

struct SFNFCTagReaderUIController::Exported final : SFNFCTagReaderControllerInterface {
    void uiActivatedWithCompletion(kondu::Reply<Error> completion) override {
        completion({});
        activated();
    }
    void uiInvalidatedWithCompletion(kondu::Reply<Error> completion) override {
        // Answered first, since invalidated() closes the connection that carries the reply.
        completion({});
        invalidated();
    }

    Task activated, invalidated;
};

SFNFCTagReaderUIController::SFNFCTagReaderUIController(std::shared_ptr<Queue> queue, const Options& options,
                                                       std::function<void(Error)> ended)
    : ended_(std::move(ended)),
      client_(queue),
      listener_(kondu::Listener::anonymous(queue)),
      activationTimer_(queue, [this] { end(posixError(posix::timedOut, "the sheet has not come up")); }) {
    listener_->accepted = lifetime_.guard([this](auto connection) { accept(std::move(connection)); });
    listener_->resume();
    activationTimer_.arm(sheetActivationLimit);

    Dictionary parameters{{"mode", options.mode}};
    if (options.purpose) parameters["purpose"] = *options.purpose;
    client_.setup().nfcTagReaderUIActivateWithEndpoint(listener_->endpoint(), std::move(parameters),
                                                       lifetime_.guard([this](Error error) {
                                                           // Success is not yet activation: the timer runs on
                                                           // until the sheet itself calls.
                                                           if (error) end(std::move(error));
                                                       }));
}

SFNFCTagReaderUIController::~SFNFCTagReaderUIController() {
    // Cleared first, so that end() closes everything but reports nothing.
    ended_ = nullptr;
    end({});
}

void SFNFCTagReaderUIController::tagScanned() {
    ++tagCount_;
    if (sheet_) sheet_->nfcTagScannedCount(tagCount_);
}

void SFNFCTagReaderUIController::setPurpose(std::string purpose) {
    newPurpose_ = std::move(purpose);
    if (sheet_) sheet_->setPurpose(*newPurpose_);
}

void SFNFCTagReaderUIController::accept(std::shared_ptr<kondu::Connection> connection) {
    // One sheet is served; a second connection is turned away.
    if (connection_) return connection->invalidate();
    connection_ = std::move(connection);
    const auto exported = std::make_shared<Exported>();
    exported->activated = lifetime_.guard([this] { activated(); });
    exported->invalidated = lifetime_.guard([this] { end({}); });
    connection_->exportObject<SFNFCTagReaderControllerInterface>(exported);
    connection_->invalidated = lifetime_.guard([this] { end(posixError(posix::notConnected, "the sheet was lost")); });
    connection_->resume();
}

void SFNFCTagReaderUIController::activated() {
    activationTimer_.cancel();
    sheet_ = connection_->remote<SFNFCTagReaderUIInterface>();
    if (newPurpose_) sheet_->setPurpose(*newPurpose_);
    // Three scans before this point arrive as one call with the count 3.
    if (tagCount_ > 0) sheet_->nfcTagScannedCount(tagCount_);
    if (activatedHandler) activatedHandler();
}

void SFNFCTagReaderUIController::end(Error error) {
    // Revokes the guarded callbacks first, or closing the connection below could come back as a
    // lost sheet.
    lifetime_.reset();
    activationTimer_.cancel();
    listener_->invalidate();
    sheet_ = nullptr;
    if (connection_) connection_->invalidate();
    // The exchange empties ended_ before the call, so a second end() finds nothing to report. No
    // member is touched after the callback, which could destroy this object.
    if (const auto ended = std::exchange(ended_, nullptr)) ended(std::move(error));
}
