/*
 * Puts together the title, description and cancel wording of a transfer. updateTexts fills the
 * record from methods that handlers override to change a part. Messages are found under a key
 * built from sender, item types and state, and the shorter helpers all end in
 * alertMessageForTypeDicts, which adds the sender's name.
 */
#include <algorithm>

#include "Daemon/flicket-receive/handlers/SDFlicketHandler.h"
#include "platform/values/Text.h"
#include "vuvidir/Localized.h"
#include "vuvidir/OperationKeys.h"

namespace {

constexpr char32_t noBreakSpace = U'\u00A0';

// Cancelled and failed transfers have a suffix only when the message names no items. Any state not
// listed counts as failed.
std::string_view keySuffixForState(SFFlicketTransferState state, bool namesItems) {
    switch (state) {
        using enum SFFlicketTransferState;
        case receiving: return "_IN_PROGRESS";
        case completedAndKept: return "_COMPLETED";
        case waitingForAnswer:
        case cancelled: return namesItems ? "" : "_CANCELED";
        case received:
        case actionRunning:
        case completed: return "";
        default: return namesItems ? "" : "_FAILED";
    }
}

}  // namespace

void SDFlicketHandler::updateTexts() {
    // Titles are refreshed on each call because the wording of the cancel action depends on the
    // state and on the actions beside it.
    if (auto& cancel = transfer->cancelAction) {
        cancel->localizedTitle = cancelActionTitleToAccompanyActions(transfer->possibleActions());
        cancel->singleItemLocalizedTitle = cancel->localizedTitle;
    }
    transfer->contentsTitle = suitableContentsTitle();
    transfer->contentsDescription = suitableContentsDescription();
}

std::string SDFlicketHandler::suitableContentsTitle() const { return SFLocalizedStringForKey("Flicket"); }

std::string SDFlicketHandler::suitableContentsDescription() const {
    // Without a type key there is no message to look up, so the description stays empty.
    if (kind_.typeKey.empty()) return {};
    // A title needs exactly one item and a kind with a key for it. If the title turns out empty,
    // the counting message is used instead.
    const bool mayHaveTitle = totalSharedItemsCount() == 1 && !kind_.titledTypeKey.empty();
    const std::string title = mayHaveTitle ? titleOfSingleItem() : "";
    return title.empty() ? countingAlertMessage(kind_.typeKey) : alertMessage({kind_.titledTypeKey, 1}, {title});
}

std::string SDFlicketHandler::titleOfSingleItem() const {
    const std::vector<Dictionary>& files = transfer->metaData.rawFiles;
    return files.empty() ? "" : files.front().get(kSFOperationFileNameKey, "");
}

std::string SDFlicketHandler::singleItemActionTitle() const { return SFLocalizedStringForKey(kind_.actionTitleKey); }

std::string SDFlicketHandler::cancelActionTitleToAccompanyActions(const std::vector<SFFlicketAction>&) const {
    switch (transfer->transferState) {
        case State::waitingForAnswer: return SFLocalizedStringForKey("DECLINE_BUTTON_TITLE");
        case State::receiving:
        case State::received: return SFLocalizedStringForKey("CANCEL_BUTTON_TITLE");
        case State::completedAndKept: return SFLocalizedStringForKey("DISMISS_BUTTON_TITLE");
        default: return SFLocalizedStringForKey("OK_BUTTON_TITLE");
    }
}

std::string SDFlicketHandler::senderName() const {
    const SFFlicketTransferMetaData& metaData = transfer->metaData;
    std::u32string name = toCodePoints(
        shownTitle(metaData.senderCompositeName.empty() ? metaData.senderComputerName : metaData.senderCompositeName));
    // No-break spaces keep the name together on one line. The swap is done on code points, because
    // U+00A0 takes two bytes in UTF-8 and could not replace a space byte for byte.
    std::ranges::replace(name, U' ', noBreakSpace);
    return toUtf8(name);
}

std::string SDFlicketHandler::alertMessageLocalizedKeyForTypeDicts(
    const std::optional<std::vector<TypeDict>>& typeDicts) const {
    // One's own devices and senders whose identity cannot be verified are called a device, not a
    // person.
    const bool fromPerson = !transfer->metaData.senderIsMe && transfer->metaData.isVerifiableIdentity;
    std::string key = fromPerson ? "TRANSFER_FROM_PERSON" : "TRANSFER_FROM_DEVICE";
    // Two PDFs from a verified person, while they are being received, give
    // TRANSFER_FROM_PERSON_PDF_PLURAL_IN_PROGRESS_TEXT. A failed transfer from a device, without
    // type dicts, gives TRANSFER_FROM_DEVICE_FAILED_TEXT.
    for (const TypeDict& typeDict : typeDicts.value_or(std::vector<TypeDict>{}))
        key.append("_").append(typeDict.typeKey).append(typeDict.count > 1 ? "_PLURAL" : "");
    return key.append(keySuffixForState(transfer->transferState, typeDicts.has_value())).append("_TEXT");
}

std::string SDFlicketHandler::alertMessage(TypeDict typeDict, std::vector<std::string> arguments) const {
    return alertMessageForTypeDicts({typeDict}, std::move(arguments));
}

std::string SDFlicketHandler::alertMessageForTypeDicts(const std::vector<TypeDict>& typeDicts,
                                                       std::vector<std::string> arguments) const {
    // The sender comes first in every message, so callers pass only what follows and must not add
    // the name themselves.
    arguments.insert(arguments.begin(), senderName());
    const std::string key = alertMessageLocalizedKeyForTypeDicts(typeDicts);
    return SFLocalizedFormat(SFLocalizedStringForKey(key), arguments);
}

std::string SDFlicketHandler::countingAlertMessage(std::string_view typeKey) const {
    // The number is passed even when it is 1, although the key is then the singular one.
    const std::size_t count = totalSharedItemsCount();
    return alertMessage({typeKey, count}, {std::to_string(count)});
}
