#include "platform/ether/Envelope.h"

namespace ether {

bool Envelope::isWithinBounds() const {
    std::size_t size = 0;
    fields(*this, [&]<class T>(std::string_view, const T& member) {
        if constexpr (std::same_as<T, std::string>) size += member.size();
    });
    return size <= envelopeSizeMax;
}

}  // namespace ether
