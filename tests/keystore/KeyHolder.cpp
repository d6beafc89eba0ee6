#include "tests/keystore/KeyHolder.h"

#include <iostream>

#include "VCMLib/VCMLib.h"
#include "keystore-client/RemoteSessions.h"
#include "platform/keystore/SoftServices.h"
#include "platform/queues/Program.h"
#include "platform/values/Text.h"

namespace {

constexpr vkx::KeyBagHandle bag = vkx::deviceKeyBag;
constexpr std::int32_t keyClass = 9;

class KeyHolder {
public:
    std::string answer(const std::string& line) {
        const std::vector<std::string> words = split(line, ' ');
        std::vector<Bytes> arguments;
        for (const std::string& word : std::span(words).subspan(1)) arguments.push_back(fromHex(word).value());
        SecureBytes output;
        const vkx::Status status = perform(words.at(0), arguments, output);
        return std::to_string(status) + " " + toHex(output);
    }

private:
    vkx::Status perform(std::string_view command, const std::vector<Bytes>& in, SecureBytes& out) {
        if (command == "create-key") return vkx_create_signing_key(bag, keyClass, &out);
        if (command == "sign") return vkx_sign_signing_key(bag, keyClass, in.at(0), keyClass, in.at(1), &out);
        if (command == "validate") return vkx_validate_local_key(bag, keyClass, in.at(0));

        if (command == "open") return vkx_remote_session(bag, in.at(0).at(0), in.at(1), in.at(2), in.at(3), &session_);
        if (command == "step") return vkx_remote_session_step(session_, in.at(0), &out);
        if (command == "setup") return vkx_remote_peer_setup(session_, in.at(0), &out);
        if (command == "confirm") return vkx_remote_peer_confirm(session_, &out);
        if (command == "token") return vkx_remote_session_token(session_, &out);

        if (command == "create-context") return createContext(out);
        if (command == "rebuild-context") return rebuildContext(in.at(0));
        CHECK(command == "is-authorized");
        return VCMContextContainsCredentialTypeEx(context_.get(), kVCMCredentialTypeKinvaleUnlock, kVCMScopeAny);
    }

    VCMStatus createContext(SecureBytes& externalForm) {
        if (const VCMStatus failure = VCMContextCreate(&context_)) return failure;
        VCMContextGetExternalForm(context_.get(), [&](ByteView bytes) { append(externalForm, bytes); });
        return kVCMErrorSuccess;
    }

    VCMStatus rebuildContext(ByteView externalForm) {
        context_ = VCMContextCreateWithExternalForm(externalForm);
        return context_ ? kVCMErrorSuccess : kVCMErrorNotFound;
    }

    vkx::SessionHandle session_ = 0;
    VCMContextRef context_;
};

}  // namespace

void startKeyHolder() {
    registerSoftKeyServices();
    KeyHolder holder;
    for (std::string line; std::getline(std::cin, line);) std::cout << holder.answer(line) << std::endl;
    Program::current().exit(0);
}
