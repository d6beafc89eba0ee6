#pragma once

#include "platform/values/Error.h"
#include "vuvidir/SFFlicketAction.h"
#include "vuvidir/SFFlicketTransferMetaData.h"
#include "vuvidir/SFLeftOutItems.h"

enum class SFFlicketTransferFailureReason : std::uint64_t { none, transferFailed, noHandler, handlerFailed };
std::string_view SFFlicketTransferFailureReasonToString(SFFlicketTransferFailureReason reason);

enum class SFFlicketUserResponse : std::uint64_t { none, accepted, declined };

// A link, or a file that has been received.
struct SFFlicketReceivedItem {
    std::string url;          // the link, or where the file lies now
    std::string name, type;   // of a file, as announced
    bool isSaved = false;     // it has reached Downloads
    bool isImported = false;  // a library has it too, whether or not its app could then show it
};

// One received transfer, from the sender's question until it is removed. The daemon's own lives on its main queue;
// observers get copies.
class SFFlicketTransfer {
public:
    enum class ObservedKey { userResponse, needsAction };

    SFFlicketTransfer() = default;
    // Both take the results of a receiver operation's event; what those do not mention stays.
    SFFlicketTransfer(std::string identifier, const Dictionary& initialInformation);
    void updateWithInformation(const Dictionary& results);

    SFFlicketUserResponse userResponse() const { return userResponse_; }
    void setUserResponse(SFFlicketUserResponse response);
    const std::vector<SFFlicketAction>& possibleActions() const { return possibleActions_; }
    void setPossibleActions(std::vector<SFFlicketAction> actions);
    const std::optional<SFFlicketAction>& selectedAction() const { return selectedAction_; }
    void setSelectedAction(std::optional<SFFlicketAction> action);
    bool needsAction() const;  // it is accepted, and waits for the user to choose how it goes on

    std::vector<std::string> urlsToOpen() const;

    std::string description() const;

    static constexpr std::string_view className = "SFFlicketTransfer";
    static void fields(auto& transfer, auto field) {
        field("identifier", transfer.identifier);
        field("metaData", transfer.metaData);
        field("transferState", transfer.transferState);
        field("failureReason", transfer.failureReason);
        field("userResponse", transfer.userResponse_);
        field("error", transfer.error);
        field("totalBytes", transfer.totalBytes);
        field("bytesCopied", transfer.bytesCopied);
        field("leftOut", transfer.leftOut);
        field("customDestinationURL", transfer.customDestinationURL);
        field("completedURLs", transfer.completedURLs);
        field("savedURLs", transfer.savedURLs);
        field("allImported", transfer.allImported);
        field("importError", transfer.importError);
        field("savedAccounts", transfer.savedAccounts);
        field("possibleActions", transfer.possibleActions_);
        field("selectedAction", transfer.selectedAction_);
        field("cancelAction", transfer.cancelAction);
        field("contentsTitle", transfer.contentsTitle);
        field("contentsDescription", transfer.contentsDescription);
    }
    Dictionary encode() const;
    static std::optional<SFFlicketTransfer> decode(const Dictionary& fields);

    std::string identifier;
    SFFlicketTransferMetaData metaData;
    SFFlicketTransferState transferState = SFFlicketTransferState::none;
    SFFlicketTransferFailureReason failureReason = SFFlicketTransferFailureReason::none;
    Error error;
    std::int64_t totalBytes = 0, bytesCopied = 0;  // 0: not known
    SFLeftOutItems leftOut;
    std::optional<std::string> customDestinationURL;
    // The daemon's own: the links from the start, and the files once they are received.
    std::vector<SFFlicketReceivedItem> receivedItems;
    std::optional<std::string> linkToItems;  // what a handler wants opened in their place
    // What observers get of these: all URLs that Open opens; the saved files; whether all files were imported.
    std::vector<std::string> completedURLs, savedURLs;
    bool allImported = false;
    std::string importError;                 // why a library has not taken the first file that it refused
    std::vector<std::string> savedAccounts;  // for which the received passwords are in the keychain
    std::optional<SFFlicketAction> cancelAction;
    std::string contentsTitle, contentsDescription;

    std::function<void(ObservedKey)> observer;  // told, from inside the setter, when such a value has changed

private:
    template <class T>
    void change(T& field, T value);
    void tellObserver(ObservedKey key) const;

    SFFlicketUserResponse userResponse_ = SFFlicketUserResponse::none;
    std::vector<SFFlicketAction> possibleActions_;
    std::optional<SFFlicketAction> selectedAction_;
    std::size_t announcedItemCount_ = 0;
};
