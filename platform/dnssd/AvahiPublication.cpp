#include "platform/dnssd/AvahiPublication.h"

#include <avahi-common/error.h>
#include <avahi-core/publish.h>

namespace {

constexpr std::size_t txtItemSizeMax = 255;

using StringList = std::unique_ptr<AvahiStringList, decltype(&avahi_string_list_free)>;

Result<StringList> toStringList(const TxtRecord& txt) {
    StringList list(nullptr, avahi_string_list_free);
    for (const auto& [key, value] : txt) {
        const std::string item = key + '=' + value;
        if (item.size() > txtItemSizeMax) return errorFromAvahi(AVAHI_ERR_INVALID_RECORD);
        list.reset(avahi_string_list_add_arbitrary(list.release(), asBytes(item).data(), item.size()));
    }
    return list;
}

}  // namespace

AvahiPublication::AvahiPublication(std::shared_ptr<AvahiResponder> responder, ServiceInstance service,
                                   std::uint16_t port, TxtRecord txt, unsigned interface,
                                   ServiceDiscovery::Handler<Error> handler)
    : responder_(std::move(responder)),
      service_(std::move(service)),
      port_(port),
      interface_(avahiInterface(interface)),
      outlet_(std::move(handler)),
      host_(*responder_, interface_),
      txt_(std::move(txt)) {}

AvahiPublication::~AvahiPublication() {
    std::lock_guard lock(*responder_);
    host_.withdraw();
    if (group_ && responder_->server()) avahi_s_entry_group_free(group_);
}

Result<void> AvahiPublication::start() {
    const auto stateChanged = [](AvahiServer* server, AvahiSEntryGroup*, AvahiEntryGroupState state, void* context) {
        auto& self = *static_cast<AvahiPublication*>(context);
        if (state == AVAHI_ENTRY_GROUP_ESTABLISHED) self.outlet_.send({});
        if (state == AVAHI_ENTRY_GROUP_COLLISION) self.fail(errorFromAvahi(AVAHI_ERR_COLLISION));
        if (state == AVAHI_ENTRY_GROUP_FAILURE) self.fail(errorFromAvahi(avahi_server_errno(server)));
    };
    std::lock_guard lock(*responder_);
    if (responder_->server()) group_ = avahi_s_entry_group_new(responder_->server(), stateChanged, this);
    if (!group_) return responder_->lastError();

    TRY(host_.publish());
    const Result<void> announced = announce();
    if (announced.error().code != discoveryError::nameConflict) return announced;
    fail(announced.error());  // with a service of this very program: told like any other conflict
    return {};
}

Result<void> AvahiPublication::announce() {
    const StringList txt = TRY(toStringList(txt_));
    if (avahi_server_add_service_strlst(responder_->server(), group_, interface_, AVAHI_PROTO_UNSPEC, {},
                                        service_.name.c_str(), service_.type.c_str(), service_.domain.c_str(),
                                        host_.name.c_str(), port_, txt.get()) < 0 ||
        avahi_s_entry_group_commit(group_) < 0)
        return responder_->lastError();
    return {};
}

Result<void> AvahiPublication::setTxtRecord(const TxtRecord& txt) {
    const StringList list = TRY(toStringList(txt));
    std::lock_guard lock(*responder_);
    if (std::exchange(txt_, txt) == txt || failed_) return {};
    if (!responder_->server() ||
        avahi_server_update_service_txt_strlst(responder_->server(), group_, interface_, AVAHI_PROTO_UNSPEC, {},
                                               service_.name.c_str(), service_.type.c_str(), service_.domain.c_str(),
                                               list.get()) < 0)
        return responder_->lastError();
    return {};
}

void AvahiPublication::fail(const Error& error) {
    host_.withdraw();
    if (!std::exchange(failed_, true)) outlet_.send(error);
}
