#include "account-service/AccountDirectory.h"

#include <algorithm>

#include "platform/crypto/Ciphers.h"
#include "platform/ether/TypedAddress.h"
#include "platform/keychain/Keychain.h"
#include "platform/values/RecordFields.h"

namespace {

constexpr std::uint32_t passwordIterations = 100'000;
constexpr std::size_t saltSize = 16;
constexpr std::uint64_t qsIDLimit = 10'000'000'000;
constexpr std::string_view secretService = "token secret";

constexpr auto holderFields = [](auto& holder, auto field) {
    field("name", holder.name);
    field("emails", holder.emails);
    field("phones", holder.phones);
    field("firstName", holder.firstName);
    field("lastName", holder.lastName);
    field("qsID", holder.qsID);
    field("altQSID", holder.altQSID);
};

Bytes passwordHash(std::string_view password, ByteView salt) {
    const SecureBytes hash = ciphers::stretch(asBytes(password), salt, passwordIterations).value();
    return {hash.begin(), hash.end()};
}

bool isCalled(const AccountHolder& holder, std::string_view name) {
    return ether::addressFromTyped(holder.name, "") == ether::addressFromTyped(name, "");
}

bool overlap(const std::vector<std::string>& some, const std::vector<std::string>& others) {
    return std::ranges::find_first_of(some, others) != some.end();
}

}  // namespace

Result<void> AccountDirectory::set(const AccountHolder& holder, std::string_view password) const {
    const Descriptor lock = TRY(lockFile(home_.folder / "accounts.lock"));
    TRY(check());
    for (const AccountHolder& other : all())
        if (!isCalled(other, holder.name) &&
            (overlap(other.emails, holder.emails) || overlap(other.phones, holder.phones)))
            return posixError(posix::exists, other.name + " has one of these addresses or numbers");

    AccountHolder stored = holder;
    const auto earlier = named(holder.name);
    if (earlier) stored.name = earlier->name;
    stored.qsID = earlier ? earlier->qsID : std::to_string(home_.random.below(qsIDLimit));
    stored.altQSID = earlier ? earlier->altQSID : home_.random.uuid().text();

    Dictionary entry = recordFields::encode(stored, holderFields);
    const Bytes salt = home_.random.bytes(saltSize);
    entry.merge({{"salt", salt}, {"passwordHash", passwordHash(password, salt)}});
    TRY(Keychain(home_).setToken(stored.altQSID, secretService, toHex(home_.random.bytes(ciphers::keySize))));
    return file_.set(stored.name, entry);
}

Result<void> AccountDirectory::check() const { return file_.load().error(); }

std::vector<AccountHolder> AccountDirectory::all() const {
    std::vector<AccountHolder> holders;
    for (const Entry& entry : file_.read())
        if (const auto* fields = entry.value.as<Dictionary>())
            holders.push_back(recordFields::decode<AccountHolder>(*fields, holderFields));
    return holders;
}

std::optional<AccountHolder> AccountDirectory::named(std::string_view name) const {
    for (const AccountHolder& holder : all())
        if (isCalled(holder, name)) return holder;
    return {};
}

bool AccountDirectory::hasPassword(const AccountHolder& holder, std::string_view password) const {
    const Dictionary entry = file_.read().get(holder.name, Dictionary());
    const auto *salt = entry.find<Bytes>("salt"), *hash = entry.find<Bytes>("passwordHash");
    return salt && hash && ciphers::equalInConstantTime(passwordHash(password, *salt), *hash);
}

Result<std::string> AccountDirectory::token(const AccountHolder& holder, std::string_view service) const {
    const std::string secret = TRY(Keychain(home_).token(holder.altQSID, secretService));
    return toHex(ciphers::deriveKey(asBytes(secret), "service token", asBytes(service)));
}

bool AccountDirectory::hasToken(const AccountHolder& holder, std::string_view service, std::string_view shown) const {
    const auto right = token(holder, service);
    return right && ciphers::equalInConstantTime(asBytes(*right), asBytes(shown));
}
