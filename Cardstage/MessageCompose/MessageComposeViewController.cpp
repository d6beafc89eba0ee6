#include "Cardstage/MessageCompose/MessageComposeViewController.h"

#include "Cardstage/MessageCompose/MessageComposer.h"
#include "Cardstage/kit/CSGBaseMainController.h"
#include "platform/filetypes/Types.h"
#include "platform/urls/Urls.h"

namespace {

std::vector<std::string> recipientsIn(std::string_view list) {
    constexpr std::string_view separator = ", ";
    std::vector<std::string> recipients;
    while (!list.empty()) {
        const std::string_view name = list.substr(0, list.find(separator));
        if (!name.empty()) recipients.emplace_back(name);
        list.remove_prefix(std::min(list.size(), name.size() + separator.size()));
    }
    return recipients;
}

class MessageComposeViewController final : public CSGBaseMainController {
public:
    MessageComposeViewController() : CSGBaseMainController({.orientations = CardFlow::Orientations::current}) {}

    void viewWillAppear() override { setStatusBarHidden(true); }

private:
    std::shared_ptr<ui::ViewController> firstPage() override { return composer_; }

    void start() override {
        composer_ = ui::Pagebook("MessageCompose").instantiate<MessageComposer>(ui::Pagebook::startPage);
        composer_->didFinish = guard([this] { composerDidFinish(); });
        composer_->setRecipients(recipientsIn(userInfo.get("Recipient", "")));

        bool waitsForLink = false;
        for (const auto& [url, data] : userInfo.get("ItemURLsToData", Dictionary())) {
            if (isFileURL(url)) {
                attachFile(url, data.as<Bytes>());
            } else if (!schemeOfURL(url).empty()) {
                waitsForLink = true;
                startFetchingMetadataForURL(url, guard([this](const auto& link) { _handleMetadataCallback(link); }));
            }
        }
        if (!waitsForLink) presentComposer();
    }

    void stop() override { composer_ = nullptr; }

    // One that is not there is left out.
    void attachFile(const std::string& url, const Bytes* data) {
        const Path path = pathOfFileURL(url).value_or(Path());
        const Result<std::string> type = types::ofFile(path);
        if (!type) return;
        if (data && !data->empty())
            composer_->addAttachmentData(*data, *type, displayNameOfFile(path));
        else
            composer_->addAttachmentURL(url);
    }

    void _handleMetadataCallback(const Result<LinkMetadata>& link) {
        if (dismissed()) return;
        if (link) {
            composer_->addRichLinkData(*link);
            composer_->clearBody();
        }
        presentComposer();
    }

    void presentComposer() {
        presentAppropriateViewControllerIfReady(guard([this] { setStatusBarHidden(false); }));
    }

    void composerDidFinish() {
        setStatusBarHidden(true);
        dismiss(CSGDismissReasonFinished);
    }

    void setStatusBarHidden(bool hidden) { _remoteViewControllerProxy->setStatusBarHidden(hidden, 0s); }

    std::shared_ptr<MessageComposer> composer_;
};

}  // namespace

ui::CardClasses messageComposeCards() {
    return {ui::CardClasses::row<MessageComposeViewController>("MessageComposeViewController")};
}
