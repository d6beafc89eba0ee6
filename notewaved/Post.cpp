#include "notewaved/Post.h"

#include "platform/notices/NoteProtocol.h"
#include "platform/values/Binary.h"

std::uint64_t unsignedIn(const Value& value) {
    if (!value.as<std::uint64_t>() && !value.as<std::int64_t>()) return 0;
    return value.to<std::uint64_t>().value_or(0);
}

std::shared_ptr<Post> Post::from(Dictionary message) {
    const auto* name = message.find<std::string>(note::key::name);
    const auto* object = message.find<std::string>(note::key::object);
    const bool hasUserInfo = message.contains(note::key::userInfo);
    // A live object in a held message would keep another program's object alive.
    if (!name || !object || (hasUserInfo && !note::isPropertyListValue(message.at(note::key::userInfo))))
        return nullptr;

    const auto post = std::make_shared<Post>();
    post->name = *name;
    post->object = *object;
    post->immediate = unsignedIn(message.at(note::key::options)) & note::postOption::deliverImmediately;
    post->delivery_ = note::makeMessage(note::method::deliver);
    post->delivery_[note::key::name] = *name;
    post->delivery_[note::key::object] = *object;
    if (hasUserInfo) post->delivery_[note::key::userInfo] = std::move(message[note::key::userInfo]);
    return post;
}

const Dictionary& Post::deliveryTo(std::uint64_t token) {
    delivery_[note::key::token] = token;
    return delivery_;
}

const Value& Post::userInfo() const { return delivery_.at(note::key::userInfo); }

std::size_t Post::size() {
    if (size_ == 0) size_ = binary::extentOf(delivery_).memory();
    return size_;
}
