/*
 * Publishes a service through Avahi and keeps its TXT record up to date. Names and TXT data are
 * checked on the caller's thread; the rest is posted to Avahi's queue, where an Announcement
 * registers an entry group under the responder's lock. Avahi reports the group's state to a
 * callback, and the outcome travels through the outlet to the caller's handler. The caller holds
 * only an AvahiPublication, whose destructor hands the Announcement back to the queue to be taken
 * down there.
 */
#include "platform/dnssd/AvahiPublication.h"

#include <avahi-common/error.h>
#include <avahi-core/publish.h>

#include "platform/dnssd/AvahiHostRecords.h"
#include "platform/dnssd/Operation.h"

namespace {

// A TXT string has a single length byte, and the limit covers key, '=' and value together: a key
// of 3 bytes leaves 251 for the value.
constexpr std::size_t txtItemSizeMax = 255;

using StringList = std::shared_ptr<AvahiStringList>;

Result<StringList> toStringList(const TxtRecord& txt) {
    AvahiStringList* list = nullptr;
    for (const auto& [key, value] : txt) {
        const std::string item = key + '=' + value;
        if (item.size() > txtItemSizeMax) {
            // No shared_ptr owns the list yet, so the items added so far are freed by hand. If the
            // first item is too long the list is still null, which Avahi accepts.
            avahi_string_list_free(list);
            return errorFromAvahi(AVAHI_ERR_INVALID_RECORD);
        }
        // Adding prepends, so the list runs in the reverse of the record's order. The size is
        // passed along, so a value may contain zero bytes.
        list = avahi_string_list_add_arbitrary(list, asBytes(item).data(), item.size());
    }
    return StringList(list, avahi_string_list_free);
}

// Lives on Avahi's queue.
class Announcement {
public:
    Announcement(std::shared_ptr<AvahiResponder> responder, ServiceInstance service, std::uint16_t port,
                 unsigned interface, ServiceDiscovery::Handler<Error> handler)
        : responder_(std::move(responder)),
          service_(std::move(service)),
          port_(port),
          interface_(avahiInterface(interface)),
          outlet_(std::move(handler)),
          host_(*responder_, interface_) {}

    // Erasing the entry first keeps the responder from calling into a dead object, as the stored
    // function holds a bare pointer.
    ~Announcement() {
        responder_->operations.erase(this);
        std::lock_guard lock(*responder_);
        host_.withdraw();
        // Freeing the server frees its groups too, so once it has stopped group_ dangles and must
        // not be touched.
        if (group_ && responder_->server()) avahi_s_entry_group_free(group_);
    }

    void start(const StringList& txt) {
        // The responder calls this after stop() has released the lock, so it has to be taken again
        // here.
        responder_->operations[this] = [this](const Error& error) {
            std::lock_guard lock(*responder_);
            fail(error);
        };
        std::lock_guard lock(*responder_);
        if (const Error error = announce(txt).error()) fail(error);
    }

    void setTxt(const StringList& txt) {
        std::lock_guard lock(*responder_);
        // After a failure group_ may be null, and after a stop it is already freed, so both are
        // ruled out before Avahi sees it.
        if (!failed_ && responder_->server() &&
            avahi_server_update_service_txt_strlst(responder_->server(), group_, interface_, AVAHI_PROTO_UNSPEC, {},
                                                   service_.name.c_str(), service_.type.c_str(),
                                                   service_.domain.c_str(), txt.get()) < 0)
            fail(responder_->lastError());
    }

private:
    // Needs the lock. The service entry refers to host_.name, which is read only after
    // host_.publish() has succeeded, and nothing is announced for the group until the commit. From
    // then on, success or a name conflict is reported through stateChanged.
    Result<void> announce(const StringList& txt) {
        const auto stateChanged = [](AvahiServer* server, AvahiSEntryGroup*, AvahiEntryGroupState state,
                                     void* context) {
            auto& self = *static_cast<Announcement*>(context);
            // An empty Error tells the handler that the service is established.
            if (state == AVAHI_ENTRY_GROUP_ESTABLISHED) self.outlet_.send({});
            if (state == AVAHI_ENTRY_GROUP_COLLISION) self.fail(errorFromAvahi(AVAHI_ERR_COLLISION));
            if (state == AVAHI_ENTRY_GROUP_FAILURE) self.fail(errorFromAvahi(avahi_server_errno(server)));
        };
        if (responder_->server()) group_ = avahi_s_entry_group_new(responder_->server(), stateChanged, this);
        if (!group_) return responder_->lastError();
        TRY(host_.publish());
        if (avahi_server_add_service_strlst(responder_->server(), group_, interface_, AVAHI_PROTO_UNSPEC, {},
                                            service_.name.c_str(), service_.type.c_str(), service_.domain.c_str(),
                                            host_.name.c_str(), port_, txt.get()) < 0 ||
            avahi_s_entry_group_commit(group_) < 0)
            return responder_->lastError();
        return {};
    }

    // Needs the lock. A refused call and a group callback can both report the same trouble; the
    // exchange lets only the first error through. The group itself is left to the destructor,
    // since this may be running inside that group's own callback.
    void fail(const Error& error) {
        host_.withdraw();
        if (!std::exchange(failed_, true)) outlet_.send(error);
    }

    const std::shared_ptr<AvahiResponder> responder_;
    const ServiceInstance service_;
    const std::uint16_t port_;
    const int interface_;
    const discovery::Outlet<Error> outlet_;
    // Built from *responder_ and interface_, so it must stay declared after them.
    AvahiHostRecords host_;
    AvahiSEntryGroup* group_ = nullptr;
    bool failed_ = false;
};

// The caller's end of it.
class AvahiPublication final : public Publication {
public:
    AvahiPublication(std::shared_ptr<AvahiResponder> responder, const ServiceInstance& service, std::uint16_t port,
                     const TxtRecord& txt, const StringList& list, unsigned interface,
                     ServiceDiscovery::Handler<Error> handler)
        : handler_(std::make_shared<const ServiceDiscovery::Handler<Error>>(std::move(handler))), txt_(txt) {
        // The announcement may outlive its end for a moment.
        const auto report = [heard = std::weak_ptr(handler_)](const Error& error) {
            // Locking keeps the handler alive for the length of the call, even if the publication
            // is destroyed meanwhile. Once it is gone, reports are dropped.
            if (const auto present = heard.lock()) (*present)(error);
        };
        announcement_ = std::make_shared<Announcement>(std::move(responder), service, port, interface, report);
        queue_->async([announcement = announcement_, list] { announcement->start(list); });
    }

    ~AvahiPublication() override {
        // The empty task exists to carry the reference: ~Announcement waits for Avahi's lock, and
        // so that wait falls on the queue and not on the caller.
        queue_->async([ended = std::move(announcement_)] {});
    }

    Result<void> setTxtRecord(const TxtRecord& txt) override {
        const StringList list = TRY(toStringList(txt));
        // The exchange stores the new record and yields the old one, so setting a=1 over a=1
        // queues nothing, while a=2 does. A record that is too long has returned above, leaving
        // txt_ as it was.
        if (std::exchange(txt_, txt) != txt)
            queue_->async([announcement = announcement_, list] { announcement->setTxt(list); });
        return {};
    }

private:
    const std::shared_ptr<Queue> queue_ = avahiQueue();
    const std::shared_ptr<const ServiceDiscovery::Handler<Error>> handler_;
    TxtRecord txt_;
    std::shared_ptr<Announcement> announcement_;
};

}  // namespace

// Bad names or TXT data are returned at once, before anything is queued. Later failures, such as a
// name conflict, reach only the handler. The record goes along in both forms: txt to compare later
// updates with, list for Avahi.
Result<std::unique_ptr<Publication>> publishWithAvahi(std::shared_ptr<AvahiResponder> responder,
                                                      const ServiceInstance& service, std::uint16_t port,
                                                      const TxtRecord& txt, unsigned interface,
                                                      ServiceDiscovery::Handler<Error> handler) {
    TRY(checkNames(service));
    const StringList list = TRY(toStringList(txt));
    return std::make_unique<AvahiPublication>(std::move(responder), service, port, txt, list, interface,
                                              std::move(handler));
}
