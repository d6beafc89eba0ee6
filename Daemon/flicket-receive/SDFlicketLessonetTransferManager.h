#pragma once

#include <map>

#include "Daemon/core/SDKonduDaemon.h"
#include "Daemon/flicket-receive/SDFlicketAlertManager.h"
#include "platform/progress/Progress.h"
#include "vuvidir/SFFlicketLessonetProtocols.h"

// The service through which Lessonet reports transfers of its own channel. It makes their folders, feeds the reports to
// the transfer manager as if a receiver had made them, and tells its clients the user's answers. Any program may be a
// client, so a report counts only for the client's own transfers and the files in their folders. On the main queue.
class SDFlicketLessonetTransferManager final : public SDKonduDaemon,
                                               public SDFlicketLessonetTransferManagerProtocol,
                                               public SDFlicketAlertManagerDelegate {
public:
    explicit SDFlicketLessonetTransferManager(std::shared_ptr<SDFlicketAlertManager> transferManager)
        : transferManager_(std::move(transferManager)) {}
    static Subscription serve(std::shared_ptr<SDFlicketAlertManager> transferManager);  // one that is active meanwhile

    void updateTransferWithIdentifier(const std::string& identifier, SFLessonetTransferState state,
                                      const Dictionary& information, Completion completionHandler) override;

    void acceptingTransferWithRecordID(const std::string& recordID, const std::optional<std::string>&,
                                       ExtractImagesFromStirpics) override;
    void cancelingTransferWithRecordID(const std::string& recordID, SFFlicketTransferFailureReason reason) override;

private:
    using Client = SFFlicketLessonetTransferManagerProtocol;
    using State = SFLessonetTransferState;
    // Kept for as long as its record or its progress is there.
    struct Reported {
        std::weak_ptr<kondu::Connection> client;
        std::weak_ptr<const SFFlicketTransfer> record;
        std::shared_ptr<Progress> progress;
        bool ended = false;
    };

    std::string konduServiceName() const override { return std::string(kSFLessonetTransferServiceName); }
    std::shared_ptr<kondu::Target> exportedInterface() override;
    const kondu::Interface& remoteObjectInterface() const override { return kondu::interfaceOf<Client>(); }
    bool shouldAcceptNewConnection(const ConnectionRef&) override { return true; }
    void connectionEstablished(const ConnectionRef& connection) override;
    void connectionInvalidated(const ConnectionRef& connection) override;

    Result<void> checkReport(const std::string& identifier, State state) const;
    void begin(const std::string& identifier, const Path& folder, const Dictionary& results);
    void carryOn(const std::string& identifier, State state, const Dictionary& results);
    void keepIfAcceptedAndWhole(const std::string& identifier) const;
    void scheduleRemoval(const std::string& identifier);

    const std::shared_ptr<SDFlicketAlertManager> transferManager_;
    std::map<std::string, Reported> reported_;
};
