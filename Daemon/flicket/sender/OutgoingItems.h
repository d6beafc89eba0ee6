#pragma once

#include <set>

#include "Daemon/flicket/sender/GeneratedFiles.h"
#include "platform/kondu/Peer.h"
#include "platform/progress/Progress.h"
#include "platform/queues/Lifetime.h"
#include "vuvidir/SFNode.h"

struct SendingApp {
    std::string bundleID;  // as the app declares it; may be empty
    kondu::Peer peer;      // as the launcher knows it
};

// Turns an app's items into what one receiver is offered: files that the app may read, in forms that the receiver can
// use, and values that travel inside the "Ask". Lives on the main queue; owned by a client, whose node, app and
// properties it uses. Destroying it ends its conversions and removes the files that it has made.
class OutgoingItems {
public:
    using Converting = std::function<void(std::shared_ptr<Progress> conversion)>;
    using Completion = std::function<void(const Error& error)>;

    OutgoingItems(const SFNode& person, const SendingApp& app, Dictionary& properties)
        : person_(person), app_(app), properties_(properties) {}

    // A text is a URL; any other value is passed on as it is.
    Result<void> splitOutFileURLs(const Array& items);
    // Describes the files in the properties. The callbacks come later; the completion may destroy this object.
    void validateFlicketItems(Converting converting, Completion completion);

    const std::vector<Path>& files() const { return files_; }
    Array fileURLs() const;
    const std::set<Path>& generatedFiles() const { return generatedFiles_; }  // the daemon's own, not the app's
    const Array& otherStuff() const { return otherStuff_; }
    Dictionary conversionResults() const;  // for the sending app; empty where nothing was to be converted

private:
    // Sorting and checking (OutgoingItems.cpp)
    Result<void> splitOutURL(const std::string& url);
    Result<void> addFileURL(const std::string& url);
    bool receiverTakesLinks() const;
    Result<std::string> encryptedCredentialLink(const std::string& url) const;
    Result<Path> internetLocationFile(const std::string& url);
    Result<void> checkGivenFiles();
    Result<Path> readableRealPath(const Path& file) const;
    void finishValidation();
    Dictionary fileDictionary(const Path& file, const Path& base) const;
    void complete(const Error& error);

    // Media (OutgoingItemsMedia.cpp)
    void convertMediaItems();
    void convertMediaItem(const Path& file);
    void acceptConverted(const Path& given, const Result<Path>& output);
    void accept(const Path& file);
    void convertWideGamutToClampedPhoto();
    void takeClampedPhotos(const std::map<Path, Path>& copies);

    const SFNode& person_;
    const SendingApp& app_;
    Dictionary& properties_;

    std::vector<Path> files_;
    Array otherStuff_;
    std::set<Path> generatedFiles_;
    std::set<Path> inNewerFormat_;
    Dictionary converted_, notConverted_;
    const std::shared_ptr<GeneratedFiles> storage_ = std::make_shared<GeneratedFiles>();  // shared with the clamping

    Converting converting_;
    Completion completion_;
    std::vector<Subscription> conversions_;
    std::size_t unacceptedCount_ = 0;
    Lifetime lifetime_;
};
