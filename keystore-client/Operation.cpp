#include "keystore-client/Operation.h"

#include <algorithm>

#include "keystore-client/Connection.h"

namespace vkx {

Status perform(const Operation& operation) {
    if (!operation.validFirst) return status::badArgument;
    const drivex::Connection connection = get_vkx_client_connection();
    if (!connection) return status::failed;
    if (!operation.valid) return status::badArgument;

    std::vector<std::uint64_t> scalars;
    for (Scalar scalar : operation.scalars) scalars.push_back(scalar.word);
    std::uint64_t scalarOutput = 0;
    SecureBytes freshBuffer(operation.replyCapacity);
    drivex::Call call{.selector = static_cast<std::uint32_t>(operation.selector),
                      .scalars = scalars,
                      .input = operation.input,
                      .scalarOutput = operation.scalar ? &scalarOutput : nullptr,
                      .output = operation.replyBuffer.empty() ? MutableByteView(freshBuffer) : operation.replyBuffer};
    if (const Status failure = drivex::Registry::current()->call(connection, call)) return failure;

    if (operation.reply) {
        if (call.outputSize > call.output.size()) return operation.ifOversized;
        if (call.outputSize == 0 && operation.ifEmpty) return operation.ifEmpty;
        if (const Status failure = operation.reply(call.output.first(call.outputSize))) return failure;
    }
    if (operation.scalar) operation.scalar(scalarOutput);
    return status::success;
}

ReplyReader copyTo(SecureBytes* out) {
    return [out](ByteView reply) {
        if (out) *out = secureCopy(reply);
        return status::success;
    };
}

ReplyReader copyTo(MutableByteView buffer, std::size_t* length) {
    return [buffer, length](ByteView reply) {
        std::ranges::copy(reply, buffer.begin());
        if (length) *length = reply.size();
        return status::success;
    };
}

}  // namespace vkx
