/*
 * Checks which certification paths are found and with what message the others are refused. Most
 * cases build real certificates, run them through the search and have the openssl command judge
 * the same files, so that the two verdicts must agree. Cases where the two differ by design call
 * the search alone. Forged chains, made without the factory, show that the limits on work end a
 * search. Settings live in one search object per test, so a change to its time, flags or capacity
 * carries over to the later calls of that test.
 */
#include "zrt/x509/certificate_testing.h"
#include "zrt/x509/der_testing.h"

namespace zrt::test {
namespace {

namespace oid = x509::oid;
using Credentials = std::vector<const Credential*>;

constexpr cstr kNothingValid = "no candidate certification path passed validation: ";

// Expected values are one string: a bare number means success, and anything else is the chain of
// messages.
struct Search {
  Search() { zrtX509PathConfigInit(&config); }

  // The length of the path, or the messages of the error.
  std::string run(const zx509cert& target, const std::vector<const zx509cert*>& issuers,
                  const std::vector<const zx509cert*>& trusted) const {
    std::vector<zx509anchor> anchors(trusted.size());
    for (size_t i = 0; i < trusted.size(); i++) EXPECT_TRUE(zrtX509Anchor(trusted[i], &anchors[i]));
    zx509pathsource source{issuers.data(), issuers.size(), anchors.data(), anchors.size()};
    std::vector<const zx509cert*> path(capacity);
    zx509pathresult result;
    zrtClearError();
    bool found = zrtX509PathBuild(&target, &source, &config, path.data(), path.size(), &result);
    // Messages are appended on success too. As the error was cleared before the call, a plain "2"
    // also proves that refused attempts left no error behind.
    return (found ? std::to_string(result.Count) : "") + takeMessages();
  }

  zx509pathconfig config;
  size_t capacity = 1000;
};

class Paths : public testing::Test {
 protected:
  // Like Search::run, and expects OpenSSL to come to the same verdict.
  std::string verify(const Credential& target, const Credentials& issuers,
                     const Credentials& trusted, ztime later = 0) {
    // Besides collecting the parsed form, this writes the PEM file that the openssl command below
    // reads, so both calls must come before it.
    auto collect = [&](const Credentials& list, cstr file) {
      std::vector<const zx509cert*> parsed;
      std::string pem;
      for (const Credential* one : list) {
        parsed.push_back(&one->parsed);
        pem += one->certificatePem;
      }
      factory_.dir().write(file, pem);
      return parsed;
    };
    // Times are in microseconds, while -attime takes seconds, hence the division below.
    search_.config.Time = zrtNow() + later;
    std::string ours =
        search_.run(target.parsed, collect(issuers, "issuers"), collect(trusted, "trusted"));
    bool theirs = factory_.openssl(
        "verify -trusted trusted -attime " + std::to_string(search_.config.Time / 1'000'000) +
        (issuers.empty() ? " " : " -untrusted issuers ") + target.certificatePath);
    // A path shorter than ten certificates prints as one digit and the messages are longer, so a
    // size of 1 stands for success.
    EXPECT_EQ(ours.size() == 1, theirs) << ours;
    return ours;
  }

  const Credential& authority(cstr name, const Credential* issuer, const std::string& more) {
    return factory_.make({std::string("/CN=") + name, issuer, kAuthorityExtensions + more});
  }

  // Must be declared before root_, whose initializer already uses it.
  CertificateFactory factory_;
  const Credential& root_ = factory_.authority("Root");
  Search search_;
};

TEST_F(Paths, EveryKindOfKeySignsAndNoChangedBitPasses) {
  for (cstr key : {kRsaKey, kRsaPssKey, kP256Key, kP384Key, kEd25519Key}) {
    SCOPED_TRACE(key);
    const Credential& middle = factory_.authority("Middle", &root_, key);
    const Credential& leaf = factory_.server("a.test", middle);
    // The candidates hold the target itself, a duplicate and the root. The target is skipped
    // because it is on the path already, and the first Middle completes it. The length counts
    // target and Middle but not the anchor.
    EXPECT_EQ(verify(leaf, {&leaf, &middle, &middle, &root_}, {&root_}), "2");

    std::string forged = leaf.certificate;
    // One letter replaces another, so all DER lengths still fit and parsing succeeds. Signatures
    // are checked last, so the expected message also shows that each earlier rule was met.
    forged[forged.rfind("a.test")] = 'b';
    zx509cert parsed;
    ASSERT_TRUE(zrtX509Parse(forged.data(), forged.size(), &parsed));
    EXPECT_TRUE(search_.run(parsed, {&middle.parsed}, {&root_.parsed})
                    .starts_with(kNothingValid +
                                 std::string("certificate path signature verification failed")));
  }
}

TEST_F(Paths, TheSearchBacksOutOfDeadEnds) {
  constexpr ztime kTwoDays = 2 * 86'400'000'000;
  const Credential& stranger = factory_.authority("Stranger");
  const Credential& namesake = factory_.authority("Root");
  const Credential& middle = factory_.authority("Middle", &root_);
  // Makes another certificate for the name and key of Middle, so the leaf's signature verifies
  // under each of them. They differ in issuer or lifetime.
  auto crossSigned = [&](const Credential& issuer, cstr options) {
    return &factory_.make({"/CN=Middle", &issuer, kAuthorityExtensions, "", &middle, options});
  };
  const Credential *expiring = crossSigned(root_, "-days 1"), *foreign = crossSigned(stranger, "");
  const Credential& leaf = factory_.server("a.test", middle);

  EXPECT_EQ(verify(leaf, {foreign}, {&root_, &stranger}), "2");
  // The chain goes leaf, foreign, Stranger and stops there: Stranger names only itself and is on
  // the path already. No anchor's name ever fits, so nothing was validated and there is no cause
  // to report.
  EXPECT_EQ(verify(leaf, {foreign, &stranger}, {&root_}), "no issuer chain reaches a trust anchor");
  // Both anchors are named Root. The first fails on the signature, and the search must go on to
  // the second with the same path.
  EXPECT_EQ(verify(leaf, {&middle}, {&namesake, &root_}), "2");
  // Two days ahead the certificate made for one day has expired. It is tried first and refused,
  // after which the search drops it and takes Middle.
  EXPECT_EQ(verify(leaf, {expiring, &middle}, {&root_}, kTwoDays), "2");
  // The time set by this call stays in search_.config, so the direct runs below are also judged
  // two days ahead.
  EXPECT_EQ(verify(leaf, {expiring}, {&root_}, kTwoDays),
            kNothingValid + std::string("certificate is not valid at the requested time"));

  // OpenSSL follows only the first issuer that fits, and trusts a certificate that is an anchor.
  EXPECT_EQ(search_.run(leaf.parsed,
                        {&foreign->parsed, &stranger.parsed, &expiring->parsed, &middle.parsed},
                        {&root_.parsed}),
            "2");
  EXPECT_EQ(
      search_.run(root_.parsed, {}, {&root_.parsed}),
      kNothingValid + std::string("a trusted certificate can't vouch for itself: have it issued "
                                  "by an authority of your own, and trust that one"));
  // The target fills the only slot. Middle fits as its issuer but can't be stored, and the lack of
  // room is reported in preference to other reasons.
  search_.capacity = 1;
  EXPECT_EQ(search_.run(leaf.parsed, {&middle.parsed}, {&root_.parsed}),
            "path output capacity is too small");
}

// Names are compared after Unicode 3.2, which knows no such character.
TEST_F(Paths, AnAuthorityMayHaveANameThatCannotBeCompared) {
  const Credential& root = factory_.authority("Dev \U0001F3E2");
  // A path limit of 0 allows this authority to issue end certificates but no further authority.
  const Credential& last =
      factory_.make({"/CN=Team \U0001F3E2", &root,
                     "basicConstraints=critical,CA:TRUE,pathlen:0\nkeyUsage=critical,keyCertSign\n"
                     "subjectKeyIdentifier=hash\nauthorityKeyIdentifier=keyid,issuer:always"});
  EXPECT_EQ(verify(factory_.server("a.test", last), {&last}, {&root_, &root}), "2");
  // The issuer's name can't be prepared for comparison, yet that must come out as a plain mismatch
  // with Root, not as an error, or the message would be that of a failed validation.
  EXPECT_EQ(verify(factory_.server("a.test", last), {&last}, {&root_}),
            "no issuer chain reaches a trust anchor");
  // Path: server, Desk, Team. Desk isn't self-issued, so one authority lies below Team when its
  // limit of 0 is checked, and 1 > 0 refuses it.
  const Credential& beyond = factory_.authority("Desk \U0001F3E2", &last);
  EXPECT_EQ(verify(factory_.server("a.test", beyond), {&beyond, &last}, {&root}),
            kNothingValid + std::string("intermediate certificate pathLenConstraint was exceeded"));
}

TEST(IssuerMatch, WhatCannotBeComparedIsEqualOnlyToItself) {
  auto cn = [](uint8 type, cstr text) { return attribute(der(type, text)); };
  auto named = [](std::vector<std::string> attributes) { return sequence(rdn(attributes)); };
  // PrintableString has no underscore, and the Teletex value has a byte beyond ASCII. Such values
  // match byte for byte or not at all: a change of case or of string type is enough for "no". The
  // last row is the contrast, where proper strings match despite case, spacing and type.
  const std::string printable = cn(ZASN1_PRINTABLE_STRING, "dev_ca");
  const std::string latin = cn(ZASN1_TELETEX_STRING, "M\xFCller");
  const struct {
    std::string issuer, subject;
    cstr expected;
  } kCases[] = {
      {named({printable}), named({printable}), "yes"},
      {named({latin}), named({latin}), "yes"},
      {named({printable}), named({cn(ZASN1_UTF8_STRING, "dev_ca")}), "no"},
      {named({printable}), named({cn(ZASN1_PRINTABLE_STRING, "Dev_ca")}), "no"},
      {named({latin}), named({cn(ZASN1_UTF8_STRING, "M\u00FCller")}), "no"},
      {named({printable, latin}), named({printable, cn(ZASN1_TELETEX_STRING, "M\xE4ller")}), "no"},
      {named({cn(ZASN1_PRINTABLE_STRING, "A b")}), named({cn(ZASN1_UTF8_STRING, "a  B")}), "yes"},
  };
  for (const auto& row : kCases) {
    Parsed cert({.issuer = row.issuer}), issuer({.subject = row.subject});
    EXPECT_EQ(outcome(zrtX509IssuerMatch(&cert, &issuer)), row.expected) << &row - kCases;
  }
}

TEST_F(Paths, ConstraintsOfAnchorsAndAuthoritiesApply) {
  const std::string violation =
      kNothingValid + std::string("certificate path violates a NameConstraints policy: ");
  // The root is only the anchor, never part of the path, so its constraint has to arrive through
  // the anchor record.
  const Credential& root =
      authority("Top", nullptr, "nameConstraints=critical,permitted;DNS:a.test");
  const Credential& middle = authority("Middle", &root, "nameConstraints=excluded;DNS:x.a.test");
  EXPECT_EQ(verify(factory_.server("w.a.test", middle), {&middle}, {&root}), "2");
  EXPECT_EQ(verify(factory_.server("b.test", middle), {&middle}, {&root}),
            violation + "certificate name is outside all permitted subtrees");
  // The name lies within the root's permitted a.test, but an exclusion by any authority above it
  // is enough to refuse.
  EXPECT_EQ(verify(factory_.server("w.x.a.test", middle), {&middle}, {&root}),
            violation + "certificate name is within an excluded subtree");
}

TEST_F(Paths, TheCallerSetsPurposeAndJudgesCriticalExtensions) {
  const Credential& middle =
      authority("Middle", &root_, "extendedKeyUsage=clientAuth\n1.2.3=critical,DER:0500");
  const Credential& leaf = factory_.make({"/CN=leaf", &middle});
  auto run = [&] {
    std::string result = search_.run(leaf.parsed, {&middle.parsed}, {&root_.parsed});
    return result.substr(result.starts_with(kNothingValid) ? strlen(kNothingValid) : 0);
  };
  EXPECT_EQ(verify(leaf, {&middle}, {&root_}),
            kNothingValid + std::string("certificate contains an unsupported critical extension"));
  // Depth 0 is the target, so 1 is Middle. X509_DONE means the callback doesn't know the
  // extension, which refuses it.
  search_.config.Critical = [](const zx509cert*, const zx509ext*, size_t depth, ptr) {
    return depth == 1 ? X509_VALUE : X509_DONE;
  };
  // The leaf states no purposes, which restricts nothing, so only Middle's list counts here and in
  // the next case.
  search_.config.Purpose = oid::kClientAuth;
  EXPECT_EQ(run(), "2");
  search_.config.Purpose = oid::kServerAuth;
  EXPECT_EQ(run(), "intermediate CA ExtendedKeyUsage forbids the requested purpose");
  // The purpose is still serverAuth, which Middle forbids, but the target is examined before the
  // authorities and so its message wins.
  search_.config.Flags = X509_PATH_REQUIRE_PURPOSE;
  EXPECT_EQ(run(), "target certificate does not contain required ExtendedKeyUsage");
  // The flag demands a usage while KeyUsage is still 0. The configuration itself is refused before
  // any search.
  search_.config.Flags = X509_PATH_REQUIRE_KEY_USAGE;
  EXPECT_EQ(run(), "invalid argument");
}

// Without the bounds on its work, the search would take from minutes to years over each of these.
TEST(HostileChain, EndsInARefusal) {
  // Each authority has the same name and its own serial, so no two encodings are equal and all of
  // them can share a path. A lone authority is issued by the anchor's name instead, so that its
  // path gets validated.
  auto search = [](const std::string& name, size_t count, const std::string& anchorName,
                   const std::string& authorityExtensions, const std::string& leafExtensions = "") {
    Parsed leaf({.issuer = name, .extensions = leafExtensions}), anchor({.subject = anchorName});
    std::deque<Parsed> authorities;
    std::vector<const zx509cert*> issuers;
    for (size_t i = 0; i < count; i++) {
      issuers.push_back(
          &authorities.emplace_back(Forgery{.serial = der(0x02, "1" + std::to_string(i)),
                                            .issuer = count == 1 ? anchorName : name,
                                            .subject = name,
                                            .extensions = kIsAuthority + authorityExtensions}));
    }
    return Search().run(leaf, issuers, {&anchor});
  };
  const std::string loop = nameOf("loop"), root = nameOf("root");
  // No anchor has the issuer's name, so no path is validated and the count of candidates must end
  // the search. Fourteen authorities alone have 14!, about 87 billion, orders.
  for (size_t count : {14, 4000}) {
    EXPECT_EQ(search(loop, count, root, ""), "no issuer chain reaches a trust anchor");
  }
  // Now the anchor's name fits at each length, so each path is validated and the limit on
  // validations counts.
  EXPECT_TRUE(search(loop, 14, loop, "").starts_with(kNothingValid));

  constexpr cstr kTooMuch = "X.509 input takes too much work to check";
  // Compatibility normalization turns U+FDFA into 18 characters, so 10,000 of them become 180,000.
  EXPECT_TRUE(search(nameOf(repeat("\uFDFA", 10'000)), 14, root, "").ends_with(kTooMuch));
  // The two marks have different combining classes and stand in the wrong order, so normalization
  // has to sort one run of 100,000 marks.
  EXPECT_TRUE(search(nameOf(repeat("\u0301\u0316", 50'000)), 2, root, "").ends_with(kTooMuch));
  // 100,000 excluded subtrees against the leaf's 150,000 names make 15 billion comparisons, none
  // of which matches and ends the check early.
  std::string subtrees = sequence(der(0xA1, repeat(sequence(der(0x82, "b")), 100'000)));
  EXPECT_TRUE(search(loop, 1, root, extension(oid::kNameConstraints, subtrees, true),
                     extension(oid::kSubjectAltName, sequence(repeat(der(0x82, "a"), 150'000))))
                  .ends_with(kTooMuch));

  // The sets differ only in case, so comparing bytes can't settle it, and pairing 50,000
  // attributes with 50,000 others may take 2.5 billion steps.
  std::string lower = sequence(der(0x31, repeat(attribute(utf8("a")), 50'000)));
  std::string upper = sequence(der(0x31, repeat(attribute(utf8("A")), 50'000)));
  EXPECT_EQ(outcome(zrtX509NameEqual(bytesView(lower), bytesView(upper))), kTooMuch);
}

}  // namespace
}  // namespace zrt::test
