#pragma once

#include <functional>

#include "common/Checks.h"
#include "common/LibSerialization.h"

// The credential manager keeps a context; its user holds only the handle, which is zeroed when it goes.
struct VCMContext {
    VCMHandle handle{};
    ~VCMContext() { wipe(handle.data(), handle.size()); }
};
using VCMContextRef = std::unique_ptr<VCMContext>;

// Whether deleting a context also ends it in the credential manager.
enum class VCMDestroy { no, yes };

// Delivers one command and answers the credential manager's status. The size of the reply goes to `outputLength`,
// where that is given.
using VCMTransport = std::function<VCMStatus(void* transportContext, VCMCommand command, std::uint8_t argument,
                                             ByteView input, MutableByteView output, std::size_t* outputLength)>;

namespace vcm {

inline constexpr std::size_t largeReplyCapacity = 4096;

// Builds commands and reads their replies, for the library's front and for the library-call family alike.
class Commands {
public:
    Commands(Origin origin, VCMTransport transport, void* transportContext = nullptr);

    VCMStatus send(VCMCommand command, ByteView input) const;
    // The size of `reply` is the capacity; it is cut to what came back.
    VCMStatus send(VCMCommand command, ByteView input, SecureBytes& reply) const;

    VCMStatus createContext(VCMContextRef* context, std::uint8_t* logLevel, std::string_view replySizeCheck) const;
    // The context stays the caller's when destroying it fails.
    VCMStatus deleteContext(VCMContextRef& context, VCMDestroy destroy) const;

    // Only the global scope goes without a context. A kind is a credential type or a passphrase purpose.
    VCMStatus sendCredential(VCMCommand command, const VCMContext* context, const VCMCredential* credential,
                             VCMScope scope) const;
    VCMStatus removeKind(VCMCommand command, const VCMContext* context, std::uint32_t kind, VCMScope scope) const;
    VCMStatus containsKind(VCMCommand command, const VCMContext* context, std::uint32_t kind, VCMScope scope) const;

    // The verdict is stored as soon as a reply carries one. The requirement is optional.
    VCMStatus verifyPolicy(const VCMContext* context, const char* policyId, bool preflight,
                           std::uint32_t maxGlobalCredentialAge, const VCMParameters& parameters, bool* policySatisfied,
                           VCMRequirementRef* requirement) const;
    VCMStatus verify(VCMCommand command, ByteView record, bool& satisfied, VCMRequirementRef* requirement) const;

    const Origin origin;

private:
    VCMTransport transport_;
    void* transportContext_;
};

}  // namespace vcm
