#pragma once

#include "platform/alerts/UserAlerts.h"
#include "platform/glimvar/Client.h"
#include "tests/neighbourhood/TestNeighbourhood.h"

// A device with the real lumend, and an app. Used from the test's body; each call lets the world settle.
class PhotoDevice {
public:
    using Item = glimvar::Item;
    using Texts = std::vector<std::string>;

    PhotoDevice(TestNeighbourhood& hood, const std::string& name, const std::string& account);

    // Answers what the function does, which gets a client of its own.
    auto withClient(auto function) {
        auto result = app.run([&] {
            glimvar::Client client;
            return function(client);
        });
        device.world.settle();
        return result;
    }
    Result<Value> ask(const char* request, Dictionary arguments = {});
    void callStream(const std::function<void(glimvar::MSDaemonProtocols&)>& call);  // only sends; nothing settles

    // Each answers the GUID, which is also the photo's content. A refusal ends the test, unless it may come.
    Item newPhoto();
    std::string addToStream();
    std::string createAlbum();
    std::string addPhoto(const std::string& album);
    std::string invite(const std::string& album, const std::string& address, const std::string& token = {});
    std::string comment(const std::string& photo);

    std::optional<Item> find(const std::string& GUID);  // in the albums
    std::string refusalOf(const std::string& GUID) { return find(GUID).value_or(Item()).error.text; }
    Texts published(glimvar::Realm realm);  // each item as a line, a photo with its file's content; sorted
    Texts library();                        // the contents; sorted
    Texts jobs() const;                     // without what all names begin with

    bool mayBeRefused = false;

    TestDevice& device;
    const std::shared_ptr<ScriptedAlerts> alerts = std::make_shared<ScriptedAlerts>();
    TestProgram &lumend, &app;

private:
    void change(const char* request, Dictionary arguments);
    std::string newGUID() { return device.device.random.uuid().text(); }
};

// Ann has two devices and Bob one. On all of them lumend has run once, and has ended.
struct PhotoWorld : TestNeighbourhood {
    explicit PhotoWorld(std::uint64_t seed = 0);

    std::string shareAlbum();  // Ann's, which Bob has accepted
    // Lets a few tasks run at a time, and stops in the middle of the work, as soon as this holds. It is asked in an
    // app.
    bool stepUntil(const std::function<bool()>& holds);

    PhotoDevice ann{*this, "Phone", "ann@example.com"}, annsTablet{*this, "Tablet", "ann@example.com"},
        bob{*this, "Bob", "bob@example.com"};
};
