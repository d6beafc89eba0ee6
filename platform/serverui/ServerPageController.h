#pragma once

#include "platform/accounts/AccountSession.h"
#include "platform/serverui/ServerPage.h"
#include "platform/ui/ViewController.h"

// Loads one page from the account server, or from bytes, and presents it over its host: the text scrolls, and the
// buttons stay in sight. Destroying it takes the page away. On the main queue; its delegate owns it.
class ServerPageController {
public:
    // The page as it is about to be presented.
    class Sheet final : public ui::ViewController {
    public:
        Sheet(ui::Page page, const ServerPage& content);

        enum class ButtonStyle { plain, done };
        void addButton(std::string outlet, std::string title, ButtonStyle style, Task pressed);
        void showProgressInPlaceOfButtons() const;
        void dismiss(ui::Animated animated);

    private:
        void viewDidAppear() override;

        bool dismissed_ = false;
    };

    struct Delegate {
        virtual ~Delegate() = default;
        // For the first request and for each redirect. It may add headers; false ends the load with an error.
        virtual bool shouldLoadRequest(HttpClientRequest& request) = 0;
        virtual void willPresent(Sheet& sheet) = 0;
        virtual void didFinishLoadWithError(const Error& error) = 0;  // once for each load, and never inside its call
    };

    // An element that was pressed, with the address from which its page came.
    struct ObjectModel {
        std::map<std::string, std::string> clientInfo;
        std::optional<HttpUrl> baseURL;
    };
    using ElementHandler = std::function<void(const ObjectModel&)>;

    ServerPageController(Delegate& delegate, std::weak_ptr<ui::ViewController> host)
        : delegate_(delegate), host_(std::move(host)) {}
    ~ServerPageController() { dismissObjectModels(ui::Animated::no); }

    // Only elements with a handler are shown, the first of them as the page's main button. A server's page that lacks
    // one would be a dead end, and counts as an error.
    void setHandlerForElementName(std::string name, ElementHandler handler);

    void loadRequest(const HttpClientRequest& request) { load(request, 0); }
    void loadData(Bytes xml);  // in the place of what is loading or shown

    void showProgressInPlaceOfElements() const;
    void dismissObjectModels(ui::Animated animated);

    bool allowsPlainText = false;  // a redirect may lead to "http://"

private:
    void load(const HttpClientRequest& request, int redirects);
    Result<void> follow(HttpClientRequest request, const AccountServerAnswer& redirect, int redirects);
    Result<void> present(ByteView xml, const std::optional<HttpUrl>& baseURL);
    void finishLater(std::function<Result<void>()> lastStep);

    Delegate& delegate_;
    const std::weak_ptr<ui::ViewController> host_;
    std::vector<std::pair<std::string, ElementHandler>> handlers_;
    std::shared_ptr<Sheet> sheet_;
    Lifetime lifetime_;
};
