/*
 * Drives lumend on each device through the client calls an app makes, and reads back what the
 * device then shows. Most calls go through withClient, which runs a new Client in the app and lets
 * the world settle, so their effects can be checked at once; callStream only sends, and stepUntil
 * stops amid the work. A new photo's file holds its own GUID, so published() and library() tell by
 * content whether the right file came. Lists are sorted, so that two devices can be compared
 * directly.
 */
#include "tests/photos/PhotoWorld.h"

#include <algorithm>

#include "lumend/Lumend.h"
#include "platform/jobs/JobList.h"
#include "platform/libraries/PhotoLibrary.h"
#include "platform/queues/Semaphore.h"
#include "platform/testing/TestDisk.h"

using namespace glimvar;

namespace {

// An unreadable file gives "missing" and does not end the test, so a comparison shows which photo
// lacks its file.
std::string contentOf(const Path& file) { return std::string(asText(readFile(file).valueOr(toBytes("missing")))); }

}  // namespace

// The members' order matters: alerts is declared before lumend, so it is set when the lambda
// copies the pointer. Each start of lumend publishes the same object, before lumendMain() runs,
// and a test can reach it from outside.
PhotoDevice::PhotoDevice(TestNeighbourhood& hood, const std::string& name, const std::string& account)
    : device(hood.addDevice(name, {"phone", account})),
      lumend(device.install(builtManifest("com.velmar.glimvar.lumend"),
                            [alerts = alerts] {
                                Program::current().publish<UserAlerts>(alerts);
                                lumendMain();
                            })),
      app(device.client({.identifier = "app", .entitlements = {{accessEntitlement, true}}})) {
    lumend.start();
}

Result<Value> PhotoDevice::ask(const char* request, Dictionary arguments) {
    return withClient([&](Client& client) { return client.result(request, arguments); });
}

void PhotoDevice::change(const char* request, Dictionary arguments) {
    const Result<Value> done = ask(request, std::move(arguments));
    // Dereferencing an error ends the test. With mayBeRefused set the error is dropped here, and a
    // test can read the item's own through refusalOf().
    if (!mayBeRefused) *done;
}

void PhotoDevice::callStream(const std::function<void(MSDaemonProtocols&)>& call) {
    app.run([&] {
        call(*keepInProgram(kondu::Connection::toService(kMSKonduServiceName, Program::current().mainQueue))
                  ->remote<MSDaemonProtocols>());
    });
}

Item PhotoDevice::newPhoto() {
    const std::string GUID = newGUID();
    const Path file = device.device.libraryFolder() / "Photos" / GUID / "photo.jpg";
    const testDisk::Spared spared;
    *makeFolders(file.parent_path());
    *replaceFile(file, asBytes(GUID));
    return {.GUID = GUID, .assets = {{.path = file}}};
}

// Unlike the calls that use change(), this one ends the test on an error even when mayBeRefused is
// set.
std::string PhotoDevice::addToStream() {
    const Item photo = newPhoto();
    *withClient([&](Client& client) { return client.enqueueAssetCollections({photo}); });
    return photo.GUID;
}

std::string PhotoDevice::createAlbum() {
    // The albums made here share one name, so only the GUID tells them apart.
    const Item album{.GUID = newGUID(), .name = "Trip"};
    change(kMSGAModelAddAlbumFn, {{kMSGAAlbumKey, recordFields::encode(album)}});
    return album.GUID;
}

std::string PhotoDevice::addPhoto(const std::string& album) {
    const Item photo = newPhoto();
    change(kMSGAModelAddAssetCollectionsFn,
           {{kMSGAAlbumGUIDKey, album}, {kMSGAAssetCollectionsKey, Array{Value(recordFields::encode(photo))}}});
    return photo.GUID;
}

std::string PhotoDevice::invite(const std::string& album, const std::string& address, const std::string& token) {
    const Item entry{.GUID = newGUID(), .address = address, .token = token};
    change(kMSGAModelAddAccessControlsFn,
           {{kMSGAAlbumGUIDKey, album}, {kMSGASharingRelationshipsKey, Array{Value(recordFields::encode(entry))}}});
    return entry.GUID;
}

std::string PhotoDevice::comment(const std::string& photo) {
    const Item added{.GUID = newGUID(), .text = "Nice!"};
    change(kMSGAModelAddCommentsToAssetCollectionWithGUIDFn,
           {{kMSGAAssetCollectionGUIDKey, photo}, {kMSGACommentsKey, Array{Value(recordFields::encode(added))}}});
    return added.GUID;
}

std::optional<Item> PhotoDevice::find(const std::string& GUID) {
    return withClient([&](Client& client) { return client.model(Realm::albums).find(GUID); });
}

// An album G named "Trip" gives the line "G Trip". A photo P from newPhoto() gives "P P", or "P
// missing" when its file cannot be read. Items not yet published are left out.
PhotoDevice::Texts PhotoDevice::published(Realm realm) {
    return withClient([&](Client& client) {
        const Model model = client.model(realm);
        Texts lines;
        for (const std::string& album : realm == Realm::stream ? Texts{""} : model.albumGUIDs())
            for (const auto kind : {Item::Kind::album, Item::Kind::access, Item::Kind::collection, Item::Kind::comment})
                for (const std::string& GUID : model.GUIDsIn(album, kind))
                    if (const Item item = *model.find(GUID); item.isPublished)
                        lines.push_back(GUID + " " + item.name + item.address + item.text +
                                        (item.assets.empty() ? "" : contentOf(item.assets[0].path)));
        std::ranges::sort(lines);
        return lines;
    });
}

// Duplicates are kept, so a photo that was saved twice appears twice.
PhotoDevice::Texts PhotoDevice::library() {
    Texts contents;
    for (const auto& asset : app.run([] { return Program::current().shared<PhotoLibrary>()->assets(); }))
        contents.push_back(contentOf(asset.file));
    std::ranges::sort(contents);
    return contents;
}

PhotoDevice::Texts PhotoDevice::jobs() const {
    Texts names;
    for (const auto& job : jobs::JobList(device.device).read())
        names.push_back(job.name.substr(preferenceDomain.size() + 1));
    std::ranges::sort(names);
    return names;
}

// The devices are members, so their constructors have already started lumend; this minute lets it
// run and end.
PhotoWorld::PhotoWorld(std::uint64_t seed) : TestNeighbourhood(seed) { world.advance(1min); }

bool PhotoWorld::stepUntil(const std::function<bool()>& holds) {
    for (int turns = 0; turns < 10'000; ++turns) {
        bool held = false;
        const Semaphore hadTurn(world.engine);
        // The block queues behind what Bob's app already has to do, so each turn lets only a
        // little work pass before the condition is asked again.
        bob.app.program().mainQueue->async([&, hadTurn] {
            held = holds();
            hadTurn.signal();
        });
        // The block refers to held and holds, so this turn must not end before it has run.
        hadTurn.wait();
        if (held) return true;
    }
    // A condition that does not come about within 10,000 turns gives false and no endless loop, so
    // callers must check the answer.
    return false;
}

std::string PhotoWorld::shareAlbum() {
    const std::string album = ann.createAlbum();
    // The capital differs from Bob's account on purpose of the match: his subscription below
    // succeeds only if case does not count.
    ann.invite(album, "Bob@example.com");
    *bob.ask(kMSGAModelSubscribeToAlbumWithGUIDFn, {{kMSGAAlbumGUIDKey, album}});
    return album;
}
