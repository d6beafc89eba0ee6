#include "keystore-client/uncalled/VolumeKeys.h"

#include "keystore-client/Connection.h"
#include "platform/keystore/Der.h"

using namespace vkx;

namespace {

constexpr std::size_t workBufferSize = 4096;
constexpr std::uint32_t protectionStashKek = 7, protectionDeleteVerifier = 11;
constexpr std::uint32_t sizeOfAccessToken = 1, sizeOfVerifier = 2;
constexpr vkx_qm_params accessTokenParams{0, 0, 0, 0, 0, 0, 0, 0, 2};  // the 64-bit words 0, 2, 0

// One request and its reply in one buffer: the request lies at its end, the reply is written from its start.
class Exchange {
public:
    Exchange(const vkx_qm_params* params, std::initializer_list<ByteView> items) {
        MutableByteView room = buffer_;
        for (auto item = std::rbegin(items); item != std::rend(items); ++item) {
            if (!encode_qm_data(room, *item)) return;
        }
        if (encode_qm_params(room, params) && encode_qm_sequence(room, buffer_.size() - room.size())) {
            request_ = ByteView(buffer_).subspan(room.size());
        }
    }
    Exchange(const Exchange&) = delete;

    ByteView request() const { return request_; }
    Scalar address() const { return addressOf(request_); }
    Scalar length() const { return request_.size(); }

    Status send(Operation operation) {
        if (request_.empty()) return get_vkx_client_connection() ? status::ioError : status::failed;
        operation.replyBuffer = buffer_;
        operation.ifOversized = status::ioError;
        return perform(operation);
    }

    // Reads the items that have an output, in this order.
    Status send(Operation operation, vkx_qm_data* outData, vkx_qm_key* outKey) {
        if (outData || outKey) operation.reply = [=, this](ByteView reply) { return read(reply, outData, outKey); };
        return send(std::move(operation));
    }

private:
    Status read(ByteView reply, vkx_qm_data* outData, vkx_qm_key* outKey) {
        const auto sequence = der::read(der::Tag::sequence, reply);
        if (!sequence) return status::ioError;
        auto items = MutableByteView(buffer_).first(sequence->whole.size()).last(sequence->content.size());
        const bool complete =
            decode_qm_data(items, QmDecoding::copy, outData) && decode_qm_key(items, QmDecoding::copy, outKey);
        return complete ? status::success : status::ioError;
    }

    SecureBytes buffer_ = SecureBytes(workBufferSize);
    ByteView request_;  // empty when it does not fit
};

}  // namespace

Status vkx_qm_new_vek(const vkx_qm_params* params, ByteView a, ByteView b, const Uuid* identifier, vkx_qm_data* outData,
                      vkx_qm_key* outKey) {
    if (!identifier || !outData) return status::badArgument;
    Exchange exchange(params, {a, b, identifier->bytes});
    return exchange.send({Selector::qmNewVek, {exchange.address(), exchange.length()}}, outData, outKey);
}

Status vkx_qm_unwrap_vek_with_vcm(const vkx_qm_params* params, std::uint32_t option, ByteView a, ByteView b, ByteView c,
                                  ByteView d, vkx_qm_key* outKey) {
    if (!given(c)) return status::badArgument;
    Exchange exchange(params, {a, b, c, d});
    return exchange.send({Selector::qmUnwrapVek, {exchange.address(), exchange.length(), option}}, nullptr, outKey);
}

Status vkx_qm_unwrap_vek(const vkx_qm_params* params, ByteView a, ByteView b, ByteView c, vkx_qm_key* outKey) {
    return vkx_qm_unwrap_vek_with_vcm(params, 0, a, b, c, {}, outKey);
}

Status vkx_qm_new_kek(const vkx_qm_params* params, std::uint32_t option, ByteView a, const Uuid* identifier,
                      vkx_qm_data* outData) {
    if (!identifier || !outData) return status::badArgument;
    Exchange exchange(params, {a, identifier->bytes});
    return exchange.send({Selector::qmNewKek, {option, exchange.address(), exchange.length()}}, outData, nullptr);
}

Status vkx_qm_rewrap_kek(const vkx_qm_params* params, ByteView a, ByteView b, const Uuid* identifier, ByteView c,
                         vkx_qm_data* outData) {
    if (!given(b) || !identifier || !given(c) || !outData) return status::badArgument;
    Exchange exchange(params, {a, b, identifier->bytes, c});
    return exchange.send({Selector::qmRewrapKek, {exchange.address(), exchange.length()}}, outData, nullptr);
}

Status vkx_qm_stash_kek() { return vkx_qm_set_protection(nullptr, protectionStashKek, 0, {}, {}, {}, nullptr); }

Status vkx_qm_set_protection(const vkx_qm_params* params, std::uint32_t option, std::uint64_t word, ByteView a,
                             ByteView b, ByteView c, vkx_qm_data* outData) {
    Exchange exchange(params, {a, b, c});
    return exchange.send({Selector::qmSetProtection, {option, word, exchange.address(), exchange.length()}}, outData,
                         nullptr);
}

Status vkx_qm_get_blob_state(const vkx_qm_params* params, ByteView blob, vkx_qm_blob_state* state) {
    if (!given(blob) || !state) return status::badArgument;
    Exchange exchange(params, {blob});
    return exchange.send({.selector = Selector::qmGetBlobState,
                          .input = exchange.request(),
                          .reply = [state](ByteView reply) { return decode_qm_blob_state(reply, state); }});
}

Status vkx_qm_get_size(const vkx_qm_params* params, std::uint32_t which, std::uint64_t* size) {
    if (!size) return status::badArgument;
    Exchange exchange(params, {});
    return exchange.send(
        {.selector = Selector::qmGetSize, .scalars = {which}, .input = exchange.request(), .scalar = storeIn(size)});
}

Status vkx_qm_import(const vkx_qm_params* params, std::uint32_t option, ByteView a, const Uuid* identifier,
                     vkx_qm_data* outData) {
    if (!given(a) || !identifier) return status::badArgument;
    Exchange exchange(params, {a, identifier->bytes});
    return exchange.send({Selector::qmImport, {option}, exchange.request()}, outData, nullptr);
}

Status vkx_qm_verify_user(ByteView a, ByteView b, ByteView c, ByteView d) {
    return vkx_qm_verify_user_opts(a, b, c, d, 0);
}

Status vkx_qm_verify_user_opts(ByteView a, ByteView b, ByteView c, ByteView d, std::uint32_t option) {
    return vkx_qm_unwrap_vek_with_vcm(nullptr, option, a, b, c, d, nullptr);
}

Status vkx_qm_new_verifier(std::uint32_t option, ByteView a, const Uuid* identifier, vkx_qm_data* outData) {
    return vkx_qm_new_kek(nullptr, option, a, identifier, outData);
}

Status vkx_qm_rewrap_verifier(ByteView a, ByteView b, const Uuid* identifier, ByteView c, vkx_qm_data* outData) {
    return vkx_qm_rewrap_kek(nullptr, a, b, identifier, c, outData);
}

Status vkx_qm_delete_verifier(ByteView verifier) {
    return vkx_qm_set_protection(nullptr, protectionDeleteVerifier, 0, {}, verifier, {}, nullptr);
}

Status vkx_qm_get_verifier_size(std::uint64_t* size) { return vkx_qm_get_size(nullptr, sizeOfVerifier, size); }

Status vkx_qm_new_access_token(ByteView a, ByteView b, const Uuid* identifier, vkx_qm_data* outData) {
    return vkx_qm_new_vek(&accessTokenParams, a, b, identifier, outData, nullptr);
}

Status vkx_qm_get_access_token_size(std::uint64_t* size) { return vkx_qm_get_size(nullptr, sizeOfAccessToken, size); }
