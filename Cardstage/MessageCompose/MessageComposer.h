#pragma once

#include "Cardstage/MessageCompose/LinkMetadata.h"
#include "platform/ui/ViewController.h"
#include "platform/values/Files.h"

// The page on which a message is written. Nothing leaves the device: Send is a line in the log. On the main queue.
class MessageComposer final : public ui::ViewController {
public:
    explicit MessageComposer(ui::Page page);

    // These also work while it shows. Without a recipient there is no sending.
    void setRecipients(const std::vector<std::string>& recipients);
    void addAttachmentData(ByteView data, std::string_view typeIdentifier, std::string fileName);
    void addAttachmentURL(std::string_view fileURL);
    void addRichLinkData(const LinkMetadata& link);
    void clearBody() const { bodyField_.setText(""); }

    Task didFinish;  // once, at Send or Cancel

private:
    void addAttachment(const char* sign, std::string name, std::string detail);
    void send();
    void finish();

    const ui::View attachmentsView_{page, "attachmentsView"};
    const ui::TextField bodyField_{page, "bodyField"};
    std::size_t recipientCount_ = 0, attachmentCount_ = 0;
};

// Its last component as valid text; of a folder also with a slash behind it.
std::string displayNameOfFile(const Path& path);
