#include "tests/wallet/WalletWorld.h"

#include "platform/apps/AppRegistry.h"
#include "platform/passes/PassLibrary.h"
#include "platform/plinthos/PlinthosServices.h"
#include "platform/values/Text.h"
#include "wallet/tallynote/Tallynote.h"
#include "wallet/ticketra/TKQApplication.h"

WalletWorld::WalletWorld(std::uint64_t seed)
    : world(seed),
      ticketra(phone.install(builtManifest(WalletAppBundleIdentifier), walletMain)),
      tallynote(phone.install(builtManifest("com.velmar.Tallynote"), startTallynote)) {
    // No program file lies beside a test.
    phone.publishInEachProgram<AppRegistry>(std::make_shared<AppRegistry>(
        std::vector<AppRecord>{{.bundleIdentifier = WalletAppBundleIdentifier, .service = "com.velmar.Ticketra.app"}}));
}

std::string WalletWorld::addTicket(const std::string& json) {
    const WalletPass pass = *WalletPass::fromData(toBytes(json));
    phone.run([&] { Program::current().shared<PassLibrary>()->addPasses({pass}, [](auto) {}); });
    world.settle();
    return pass.uniqueID;
}

std::string WalletWorld::addCard(const std::string& name, WalletPass::Kind kind, const std::string& balance) {
    const std::string uniqueID = phone.run([&] { return WalletStore().addPass(name, kind, balance)->uniqueID; });
    world.settle();
    return uniqueID;
}

void WalletWorld::open(const std::string& url) {
    phone.run([&] {
        PLSOpenURLInApplication(WalletAppBundleIdentifier, url, [](const Error& error) { EXPECT_EQ(error, Error()); });
    });
    world.advance(1s);
}

void WalletWorld::bringToFront() {
    phone.run([] {
        PLSLaunchApplicationWithIdentifier(WalletAppBundleIdentifier, LaunchInto::foreground, [](const Error&) {});
    });
    world.advance(1s);
}

void WalletWorld::tap(std::string_view textOrOutlet) {
    EXPECT_EQ(screen.tap(textOrOutlet).error(), Error());
    world.advance(1s);
}

std::string WalletWorld::send(const ApplicationEvent& event) {
    report.reset();
    (void)screen.perform([&](plinthos::ViewerRequests& home, auto done) {
        home.sendToApplication(WalletAppBundleIdentifier, event, [this](ApplicationReport answer, const Error& error) {
            report = error ? error.text : join(answer.lines, ", ");
        });
        done({});
    });
    world.advanceUntil([this] { return report.has_value(); }, 30s);
    world.advance(1s);
    return report.value_or("no report");
}

std::string WalletWorld::top() {
    for (const screen::Layer& layer : screen.look().layers) {
        if (layer.info.kind != screen::LayerKind::app || !layer.scene.top()) continue;
        std::vector<std::string> texts;
        for (const screen::Element* element : layer.scene.top()->visible())
            if (element->kind != screen::kinds::button)
                texts.insert(texts.end(), {element->text(), element->properties.get(screen::keys::detail, "")});
        std::erase(texts, "");
        return layer.scene.top()->properties.get(screen::keys::identifier, "") + ": " + join(texts, " | ");
    }
    return "";
}
