#include "Cardstage/MessageCompose/MessageComposer.h"

#include "Cardstage/kit/CSGLocalized.h"
#include "platform/filetypes/Types.h"
#include "platform/urls/Urls.h"
#include "platform/values/Text.h"

namespace {

constexpr Log composerLog{"MessageComposer"};
constexpr std::size_t attachmentsListedMax = 20;

std::string describeType(std::string_view type) { return types::description(type).value_or(""); }

}  // namespace

MessageComposer::MessageComposer(ui::Page page) : ViewController(std::move(page)) {
    this->page.on("handleSendButton", [this] { send(); });
    this->page.on("handleCancelButton", [this] { finish(); });
}

void MessageComposer::setRecipients(const std::vector<std::string>& recipients) {
    recipientCount_ = recipients.size();
    page.outlet("sendButton").setEnabled(!recipients.empty());
    ui::Label(page, "recipientsLabel")
        .setText(recipients.empty() ? CSGLocalizedString("COMPOSE_NO_RECIPIENT")
                                    : CSGLocalizedStringWithFormat("COMPOSE_TO_FORMAT", join(recipients, ", ")));
}

void MessageComposer::addAttachmentData(ByteView data, std::string_view typeIdentifier, std::string fileName) {
    composerLog.debug("Attach %zu bytes of %s", data.size(), typeIdentifier);
    addAttachment("ComposeFile", std::move(fileName), describeType(typeIdentifier));
}

void MessageComposer::addAttachmentURL(std::string_view fileURL) {
    const Path path = pathOfFileURL(fileURL).value_or(Path());
    const std::string type = types::ofFile(path).valueOr({});
    composerLog.debug("Attach a file of %s", type);
    addAttachment("ComposeFile", displayNameOfFile(path), describeType(type));
}

void MessageComposer::addRichLinkData(const LinkMetadata& link) { addAttachment("ComposeLink", link.host, link.url); }

void MessageComposer::addAttachment(const char* sign, std::string name, std::string detail) {
    if (++attachmentCount_ > attachmentsListedMax)
        return ui::Label(page, "moreLabel")
            .setText(CSGLocalizedStringWithFormat("COMPOSE_MORE_FORMAT", attachmentCount_ - attachmentsListedMax));
    const ui::View row = ui::View::make("item");
    row.set("name", sign);
    row.set("text", std::move(name));
    row.set("detail", std::move(detail));
    attachmentsView_.addSubview(row);
    attachmentsView_.setHidden(false);
}

void MessageComposer::send() {
    if (!didFinish || recipientCount_ == 0) return;
    composerLog.info("Send to %zu recipients with %zu attachments", recipientCount_, attachmentCount_);
    finish();
}

void MessageComposer::finish() {
    if (const Task finished = std::exchange(didFinish, nullptr)) finished();
}

std::string displayNameOfFile(const Path& path) {
    return toUtf8(toCodePoints((path.has_filename() ? path : path.parent_path()).filename().native()));
}
