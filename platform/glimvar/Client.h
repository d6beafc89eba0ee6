#pragma once

#include "platform/glimvar/MSDaemonProtocols.h"
#include "platform/glimvar/Model.h"
#include "platform/glimvar/Names.h"
#include "platform/kondu/Connection.h"

namespace glimvar {

// An app's way to lumend, for the person who is signed in. Each call waits, through the engine, and is repeated when
// lumend ends under it. Lives on one queue.
class Client {
public:
    enum class Wakes { lumend, nobody };  // nobody: the calls fail at once while lumend does not run

    explicit Client(Wakes wakes = Wakes::lumend, Duration replyTimeMax = 90s)
        : wakes_(wakes), replyTimeMax_(replyTimeMax) {}

    // The reply as it is; "no reply" is Kondu's failure `unanswered`. The person's ID is added unless it is there.
    Result<Dictionary> request(std::string_view name, Dictionary arguments = {});
    Result<Value> result(std::string_view name, Dictionary arguments = {});  // its kMSGARetvalKey, or its error
    void pingInForeground();                                                 // holds the focus for 8 s; does not wait

    Result<bool> isStreamBusy();
    Result<bool> isFetchingChanges(Realm realm);
    Result<void> enqueueAssetCollections(const std::vector<Item>& collections);
    Result<void> deleteAssetCollections(const std::vector<Item>& collections);
    Result<void> pollStream();

    // Reads the engines' file, since the stream has no queries. It starts nobody.
    Model model(Realm realm) const { return Model(file_, realm, personID); }

    Result<void> checkModels() const { return file_->check(); }

    const std::string personID = signedInPersonID();

private:
    // `attempt` answers the failure of the call itself.
    Result<void> repeat(Realm realm, const std::function<Error(kondu::Connection&)>& attempt);
    Result<bool> afterStreamCall(
        const std::function<void(MSDaemonProtocols&)>& call,
        void (MSDaemonProtocols::*question)(kondu::Reply<bool, Error>) = &MSDaemonProtocols::isBusyCompletionBlock);
    kondu::Connection& connectionTo(Realm realm);

    const Wakes wakes_;
    const Duration replyTimeMax_;
    const std::shared_ptr<ModelFile> file_ = std::make_shared<ModelFile>();
    std::shared_ptr<kondu::Connection> connections_[2];
};

}  // namespace glimvar
