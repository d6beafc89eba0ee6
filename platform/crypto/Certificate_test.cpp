/*
 * Checks digests, certificates, chains, signing requests and signed messages against a small
 * hierarchy: a root, an intermediate below it and a leaf identity below that. All judgements are
 * made at a fixed moment or at an offset from it, so the outcome does not hang on the day the
 * tests run. Most tests first show that a genuine item is accepted and then vary one thing that
 * must lead to refusal.
 */
#include <gtest/gtest.h>

#include "platform/crypto/CertificateAuthority.h"
#include "platform/crypto/Digest.h"
#include "platform/crypto/SignedData.h"

namespace {

constexpr Date now{1'800'000'000};
constexpr double day = 86400;

CertificateTerms terms(std::string name, double days) { return CertificateTerms::lasting(std::move(name), now, days); }

// Members are initialised in the order of their declaration, and each is issued by the one above
// it, so the order must stay. The lifetimes shrink from 1000 to 100 to 10 days, which lets the
// leaf expire while its issuers still hold.
struct Certificates : testing::Test {
    const CertificateAuthority root = CertificateAuthority::root(terms("root", 1000));
    const CertificateAuthority issuer = root.intermediate(terms("issuer", 100));
    const SigningIdentity anna = issuer.issueIdentity(terms("anna", 10));
};

TEST(Digests, MatchThePublishedVectors) {
    EXPECT_EQ(toHex(sha256("abc")), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
    EXPECT_EQ(toHex(sha1("abc")), "a9993e364706816aba3e25717850c26c9cd0d89d");
}

TEST_F(Certificates, SurviveTheirStoredFormsAndRefuseBrokenOnes) {
    const Certificate read = *Certificate::fromDer(anna.certificate().der());
    EXPECT_EQ(read.commonName(), "anna");
    EXPECT_EQ(read.notAfter(), now.plusSeconds(10 * day));
    EXPECT_EQ(read.serialNumber().size(), 32u);
    EXPECT_EQ(read.publicKey(), anna.key.publicKey());
    EXPECT_TRUE(read.belongsTo(*PrivateKey::fromDer(anna.key.der())));
    EXPECT_TRUE(read.belongsTo(*PrivateKey::fromPem(anna.key.pem())));
    EXPECT_FALSE(read.belongsTo(issuer.identity.key));
    // The chain runs from the leaf to its issuer and leaves out the root, so two PEM texts in that
    // order must give it back.
    EXPECT_EQ(*chainFromPem(read.pem() + issuer.certificate().pem()), anna.chain);

    // One byte after a complete certificate: a reader that stops where the structure ends would
    // miss it.
    Bytes longer = read.der();
    longer.push_back(0);
    EXPECT_FALSE(Certificate::fromDer(longer));
    EXPECT_FALSE(Certificate::fromDer({}));
    // A whole certificate followed by the first 100 characters of another must fail as a whole,
    // not yield a chain of one.
    EXPECT_FALSE(chainFromPem(read.pem() + read.pem().substr(0, 100)));
    EXPECT_FALSE(PrivateKey::fromPem(read.pem()));
}

TEST_F(Certificates, AreTrustedOnlyUpToTheGivenAnchorAndInTheirTime) {
    // Bears the same name as the fixture's root but has its own key, so a match by name alone
    // would wrongly let the foreign chain through.
    const auto stranger = CertificateAuthority::root(terms("root", 1000));
    CertificateChain foreign = stranger.issueIdentity(terms("anna", 10)).chain;
    foreign.push_back(stranger.certificate());
    // The days count from `now`. At 11 the leaf's 10 days are over, while the intermediate's 100
    // and the root's 1000 still run.
    const struct {
        const char* name;
        CertificateChain chain;
        double days;
        bool trusted;
    } cases[] = {
        {"whole", anna.chain, 0, true},
        {"expired", anna.chain, 11, false},
        {"not yet valid", anna.chain, -2, false},
        {"without the intermediate", {anna.certificate()}, 0, false},
        {"empty", {}, 0, false},
        {"with its own root of the same name", foreign, 0, false},
        {"self-signed", SigningIdentity::selfSigned("anna", now).chain, 0, false},
        {"issued by a leaf", CertificateAuthority{anna}.issueIdentity(terms("bert", 10)).chain, 0, false},
    };
    for (const auto& c : cases)
        EXPECT_EQ(bool(verifyChain(c.chain, root.certificate(), now.plusSeconds(c.days * day))), c.trusted) << c.name;
}

TEST_F(Certificates, AreIssuedForASigningRequest) {
    const PrivateKey key = PrivateKey::generate();
    // X.509 sets an upper bound of 64 characters for a common name; 100 show that a longer one
    // comes through uncut.
    CertificateTerms wanted = terms(std::string(100, 'n'), 10);
    wanted.hosts = {"accounts.example", "::1"};
    // The request names somebody else than the terms do. The certificate takes the key from the
    // request and the name from the terms.
    const Certificate issued = *issuer.issue(makeSigningRequest(key, "anna@example.com"), wanted);
    EXPECT_TRUE(issued.belongsTo(key));
    EXPECT_EQ(issued.commonName(), wanted.commonName);
    EXPECT_TRUE(verifyChain({issued, issuer.certificate()}, root.certificate(), now));
    EXPECT_TRUE(issued.namesHost("accounts.example") && issued.namesHost("::1"));
    EXPECT_FALSE(issued.namesHost("other.example"));
    EXPECT_FALSE(issuer.issue(issued.pem(), wanted));
    // Since the name comes from the terms, an empty or undecodable one in the request must not
    // prevent the issue.
    for (const char* odd : {"", "no UTF-8: \xff"}) EXPECT_TRUE(issuer.issue(makeSigningRequest(key, odd), wanted));
}

// The list of digests lies outside the signature, so anybody can lengthen that of a message he has seen.
TEST_F(Certificates, SignedDataIsRefusedWhenItsCheckWouldBeCostly) {
    const Bytes genuine = signData(asBytes("content"), anna);
    // Rebuilds the genuine message with `count` copies of its digest entry. What follows the first
    // entry is taken over unchanged, the signature included.
    const auto listingDigests = [&](int count) {
        const std::string opening = "3080 06092a864886f70d010702 a080 3080 020101 3180", closing = "0000";
        const std::string digest = "300b0609608648016503040201", all = toHex(genuine);
        std::string hex = opening;
        for (int index = 0; index < count; ++index) hex += digest;
        hex += closing + all.substr(all.find(digest) + digest.size()) + closing + closing + closing;
        std::erase(hex, ' ');
        return *fromHex(hex);
    };
    // With one entry the rebuilt message still passes, so the refusal of two below is due to their
    // number and not to the rebuilding.
    EXPECT_EQ(verifySignedData(listingDigests(1), root.certificate(), now)->content, toBytes("content"));
    // Two entries are the least that must be refused for their number. 80,000 of 13 bytes each
    // make over a million bytes, and the last message has 524,288 bytes of content: both exceed
    // the 64 KiB that verification takes.
    for (const Bytes& costly : {listingDigests(2), listingDigests(80'000), signData(Bytes(1 << 19), anna)})
        EXPECT_FALSE(verifySignedData(costly, root.certificate(), now)) << costly.size();
}

}  // namespace
