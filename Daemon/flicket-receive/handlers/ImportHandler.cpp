/*
 * Offers the import as the one action of a transfer and gives subclasses the steps to carry it
 * out. Choosing the action leads to triggerImport(), which can read files with readItem(),
 * identify library entries, note an error and finish through showAndComplete().
 */
#include "Daemon/flicket-receive/handlers/ImportHandler.h"

#include <algorithm>

#include "platform/crypto/Digest.h"
#include "platform/urls/Urls.h"
#include "platform/values/RegularFile.h"

void ImportHandler::updatePossibleActions() {
    // The base goes first: it may offer the action for a missing app, which the import action then
    // replaces.
    SDFlicketHandler::updatePossibleActions();
    transfer->setPossibleActions({importAction()});
}

SFFlicketAction ImportHandler::importAction() {
    SFFlicketAction action = bundleProxy_
                                 ? defaultActionForBundleProxy(bundleProxy_)
                                 : makeAction(kind_.className, singleItemActionTitle(), singleItemActionTitle());
    action.actionHandler = weakly(this, [](ImportHandler& self) { self.triggerImport(); });
    return action;
}

Uuid ImportHandler::entryIdentifier(const SFFlicketTransfer& transfer, const std::string& url) {
    Uuid identifier;
    // The same transfer and URL give the same leading digest bytes, so a repeated import arrives
    // at the same identifier.
    const Bytes hash = sha256(transfer.identifier + url);
    std::copy_n(hash.begin(), identifier.bytes.size(), identifier.bytes.begin());
    return identifier;
}

void ImportHandler::noteWhyNotImported(const Error& error) {
    // The first error stays; later ones are dropped.
    if (transfer->importError.empty()) transfer->importError = error.text;
}

void ImportHandler::readItem(const std::string& url, std::size_t sizeMax,
                             std::function<void(const Result<Bytes>&)> then) {
    const auto read = [file = pathOfFileURL(url).value_or(Path()), sizeMax]() -> Result<Bytes> {
        if (std::error_code absent; is_symlink(file, absent)) return posixError(posix::linkLoop);
        return readRegularFile(file, sizeMax);
    };
    inOrder(read, std::move(then));
}

void ImportHandler::showAndComplete(const std::optional<std::string>& link, bool allImported) {
    // Without a link the result is a failure, even when allImported is true.
    if (!link) return complete({.success = false});
    const auto app = bundleProxy_ ? std::optional(bundleProxy_->bundleIdentifier) : std::nullopt;
    openURLs(
        {*link}, [this, allImported](bool opened) { complete({.success = allImported && opened}); }, app);
}
