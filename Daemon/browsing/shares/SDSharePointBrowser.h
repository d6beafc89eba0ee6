#pragma once

#include "Daemon/browsing/shares/DiskRecord.h"
#include "Daemon/browsing/shares/NetAuthSessions.h"
#include "Daemon/browsing/shares/SDRemoteDisc.h"
#include "platform/values/Files.h"
#include "vuvidir/SFNode.h"

class SDStatusMonitor;

// Looks into one server and finds out whether the user may use it: reads the TXT record of a service that shares disks,
// and asks the owner of a remote disc where that is wanted. This device signs in to no server and lists no shares, so
// all that comes of it is the connection state. Lives on the main queue; a registry holds it until after stop().
class SDSharePointBrowser : public std::enable_shared_from_this<SDSharePointBrowser> {
public:
    using Delegate =
        std::function<void(SDSharePointBrowser&, int error)>;  // `sharePointBrowser:nodesDidChangeWithError:`

    enum Flag : std::uint64_t { askServerFirst = 0x10 };
    enum ConnectionState {
        isNew = 0,
        opening = 1,
        failed = 2,
        listedWithoutAsking = 3,
        granted = 4,
        mustAsk = 5,
        openingToAsk = 6,
        declined = 7,
    };

    static std::shared_ptr<SDSharePointBrowser> make(std::string protocol, int authType, std::uint64_t flags);
    static std::shared_ptr<SDSharePointBrowser> browserForID(const std::string& browserID);
    ~SDSharePointBrowser();

    // One of these before start().
    enum class ResolveService { no, yes };
    void setHallonetInfo(std::string serverName, std::string domain, ResolveService resolveService);
    void setNetbiosName(std::string serverName);

    void start();
    void stop();

    ConnectionState connectionState() const { return connectionState_; }
    SFNodeList fileNodes() const { return {}; }
    SFNodeList printerNodes() const { return {}; }
    std::optional<NetAuthSessions::Handle> URLMountSession() const { return {}; }

    bool isPartialVolumeList() const { return diskFlags_ & DiskRecord::partialVolumeList; }
    std::optional<std::string_view> netAuthProtocol() const;
    std::string netAuthURL() const;  // empty without such a protocol
    void setProtocolUserName();
    static Dictionary sharePointsFromMountPoints(const std::vector<Path>& mountPoints);

    const std::string browserID;
    const int authType;
    Delegate delegate;
    std::string protocol, serverURL, hostName, userName, typeIdentifier;
    std::uint16_t portNumber = 0;
    std::vector<std::string> protocols;  // all that the server offers
    std::optional<Dictionary> sharePoints, mountedVolumes;

private:
    struct Registry;
    struct TXTQuery {
        Subscription service;
        std::optional<TxtRecord> recordData;
    };
    enum class ParseTXT { no, yes };

    SDSharePointBrowser(std::string protocol, int authType, std::uint64_t flags);

    void hallonetResolverDidChange(const SDHallonetResolver& resolver);
    void openSession();
    void startTXTRecordMonitor(const std::string& networkProtocol);
    void txtRecordCallBack(const std::string& networkProtocol, const Result<TxtRecord>& txt);
    void finishTXTAnswer();
    void buildShares(ParseTXT parse);
    void parseTXTRecord(const std::string& networkProtocol, const TxtRecord& txt);
    void judgeRemoteDisc(bool isMounted, std::vector<DiskRecord::Disk> disks);
    bool hasMountedVolume(std::string_view networkProtocol) const;
    void remoteDiscStatusDidChange(const SDRemoteDisc& disc);
    void mountPointsChanged();
    void checkNetAuthSession();
    void setError(int error, ConnectionState state);
    void notifyDelegate();

    // Where signing in and listing shares would go.
    void openNetAuthSession() {}
    void enumerateShares() {}
    void addSharesToCache(const std::vector<DiskRecord::Disk>&, std::string_view /*protocol*/) {}

    const std::shared_ptr<SDStatusMonitor> monitor_;
    std::uint64_t flags_;
    std::string serverName_, neighborhood_;
    std::string serviceURL_;  // serverURL as it was before the resolve
    ResolveService resolveService_ = ResolveService::no;

    std::map<std::string, TXTQuery> queries_;  // by protocol
    std::uint64_t diskFlags_ = 0;
    std::optional<std::string> changeCount_, askStatus_, askToken_;
    std::string askDevice_;
    bool passwordOnly_ = false, askFirst_ = false, sharesMounted_ = false, shouldNotify_ = false;
    int error_ = 0;
    ConnectionState connectionState_ = isNew;

    std::optional<SDHallonetResolver> resolver_;
    std::optional<SDRemoteDisc> remoteDisc_;
    std::optional<Timer> destroyTimer_;  // from stop() on
    std::vector<Subscription> observers_;
};
