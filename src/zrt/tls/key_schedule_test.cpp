// The exported key schedule against `openssl kdf`. The handshakes with OpenSSL try the inner one.
#include "zrt/tls/session_testing.h"
#include "zrt/x509/certificate_testing.h"

namespace zrt::tls {
namespace {

// Computes expected secrets by running the openssl command and compares them with what the library
// derives for the same inputs. The test parameter is a cipher suite. Its hash fixes the length of
// the secrets, digests and buffers, so each test body runs unchanged for SHA-256 and SHA-384.
class KeyScheduleTest : public testing::TestWithParam<ztlscipher> {
 protected:
  using Options = std::initializer_list<std::pair<cstr, std::string>>;

  std::string kdf(cstr algorithm, size_t size, cstr mode, Options options) const {
    // The digest name comes from the hash size in bits: 32 bytes give SHA256 and 48 give SHA384.
    std::string command = "kdf -binary -keylen " + std::to_string(size) + " -kdfopt digest:SHA" +
                          std::to_string(8 * size_);
    if (mode) command += std::string(" -kdfopt mode:") + mode;
    for (const auto& [name, value] : options) {
      // Values travel as hex, so zero bytes and spaces survive the command line. An empty value
      // drops its option altogether, which is how callers leave out a salt, a key or a context.
      if (!value.empty()) command += std::string(" -kdfopt hex") + name + ":" + test::toHex(value);
    }
    // A fatal assertion can't be used in a function that returns a value. After a failed command
    // the test goes on and compares whatever output there is.
    EXPECT_TRUE(shell_.openssl(command + " " + algorithm));
    return shell_.output();
  }
  // Includes the step with the label "derived" where there is a previous secret.
  std::string extract(const std::string& previous, const std::string& input) const {
    return kdf("TLS13-KDF", size_, "EXTRACT_ONLY",
               {{"salt", previous}, {"key", input}, {"prefix", "tls13 "}, {"label", "derived"}});
  }
  std::string expand(const std::string& secret, cstr label, const std::string& context,
                     size_t size = 0) const {
    // A size of 0 stands for the hash size, which suits secrets. Keys and IVs pass their own
    // lengths.
    return kdf("TLS13-KDF", size ? size : size_, "EXPAND_ONLY",
               {{"key", secret}, {"prefix", "tls13 "}, {"label", label}, {"data", context}});
  }
  // There is no separate label here: callers put the label in front of the seed, as the TLS 1.2
  // PRF does.
  std::string prf(const std::string& secret, const std::string& seed, size_t size) const {
    return kdf("TLS1-PRF", size, nullptr, {{"secret", secret}, {"seed", seed}});
  }
  std::string hashed(const std::string& data) const {
    std::string digest = blank();
    zrtCryptoHashBuffer(hash_, data.data(), data.size(), digest.data());
    return digest;
  }
  // Gives output buffers their full length up front, because the library writes through data() and
  // can't grow a string.
  std::string blank() const { return std::string(size_, 0); }

  const ztlscipherinfo& suite_ = *zrtTlsCipherInfo(GetParam());
  const zcryptohash hash_ = hashOf(suite_);
  const size_t size_ = suite_.HashSize;
  // Members are initialized in the order of declaration, and hashed() reads hash_ and size_, so
  // these two must stay below them.
  const std::string transcript_ = hashed("messages"), secret_ = hashed("secret");
  test::CertificateFactory shell_;
};

using KeySchedule13 = KeyScheduleTest;
using KeySchedule12 = KeyScheduleTest;
// The two aliases give one fixture two suite names, so the tests of each protocol version run only
// with that version's cipher suites.
INSTANTIATE_TEST_SUITE_P(Suites, KeySchedule13,
                         testing::Values(ZTLS_CHACHA20_POLY1305_SHA256, ZTLS_AES_256_GCM_SHA384));
INSTANTIATE_TEST_SUITE_P(Suites, KeySchedule12,
                         testing::Values(ZTLS_ECDHE_RSA_CHACHA20_POLY1305_SHA256,
                                         ZTLS_ECDHE_RSA_AES_256_GCM_SHA384));

TEST_P(KeySchedule13, Stages) {
  std::string handshake = blank(), master = blank(), client = blank(), server = blank();
  // The first pass has no pre-shared key and the second has one. The buffers are overwritten, so
  // the traffic secrets checked after the loop belong to the second pass.
  for (const std::string& psk : {std::string(), secret_}) {
    ASSERT_TRUE(zrtTls13HandshakeSecrets(hash_, bytesView(psk), bytesView("shared"),
                                         bytesView(transcript_), handshake.data(), client.data(),
                                         server.data(), size_));
    EXPECT_EQ(handshake, extract(extract("", psk), "shared"));
  }
  EXPECT_EQ(client, expand(handshake, "c hs traffic", transcript_));
  EXPECT_EQ(server, expand(handshake, "s hs traffic", transcript_));

  // This call reuses the client and server buffers, so the handshake traffic secrets have to be
  // compared before it. The handshake secret is its input and is still needed for the check of the
  // master secret.
  ASSERT_TRUE(zrtTls13ApplicationSecrets(hash_, bytesView(handshake), bytesView(transcript_),
                                         master.data(), client.data(), server.data(), size_));
  EXPECT_EQ(master, extract(handshake, ""));
  EXPECT_EQ(client, expand(master, "c ap traffic", transcript_));
  EXPECT_EQ(server, expand(master, "s ap traffic", transcript_));
}

TEST_P(KeySchedule13, BinderAfterARetry) {
  ztlstranscript prefix;
  std::string binder = blank(), expected = blank();
  ASSERT_TRUE(zrtTlsTranscriptInit(&prefix, hash_) &&
              zrtTlsTranscriptUpdate(&prefix, bytesView("first")) &&
              zrtTlsTranscriptRetry(&prefix));
  ASSERT_TRUE(zrtTls13ResumptionBinder(hash_, bytesView(secret_), &prefix, bytesView("second"),
                                       binder.data(), size_));

  // The chain runs from the early secret to the binder key, whose context is the hash of no
  // messages, and from there to the finished key.
  const std::string key =
      expand(expand(extract("", secret_), "res binder", hashed("")), "finished", "");
  // A retry replaces the first message with a message_hash message that holds its digest. The
  // binder must cover that substitute followed by "second", not the bytes of "first".
  const std::string bound =
      hashed(handshakeMessage(ZTLS_HANDSHAKE_MESSAGE_HASH, hashed("first")) + "second");
  ASSERT_TRUE(
      zrtTls13FinishedCompute(hash_, bytesView(key), bytesView(bound), expected.data(), size_));
  EXPECT_EQ(binder, expected);
}

TEST_P(KeySchedule13, KeyUpdate) {
  ztls13keyupdatestep step;
  // The two digests merely serve as distinct secrets: transcript_ is the read secret and secret_
  // the write secret. If the library swapped them, both comparisons below would fail.
  ASSERT_TRUE(zrtTls13KeyUpdateReceive(GetParam(), bytesView(transcript_), bytesView(secret_),
                                       ZTLS_KEY_UPDATE_REQUESTED, &step, "test"));
  const std::string next = expand(secret_, "traffic upd", "");
  EXPECT_EQ(textOf({step.ReadSecret, size_}), expand(transcript_, "traffic upd", ""));
  EXPECT_EQ(textOf({step.WriteSecret, size_}), next);
  // The peer asked for an update, so the step carries a reply. The reply itself must not request
  // one, or the two sides would answer each other without end.
  EXPECT_EQ(
      textOf({step.Message, step.MessageSize}),
      handshakeMessage(ZTLS_HANDSHAKE_KEY_UPDATE, std::string(1, ZTLS_KEY_UPDATE_NOT_REQUESTED)));
  ztlsrecordkey expected;
  ASSERT_TRUE(zrtTlsRecordKeyInit(&expected, ZTLS_VERSION_13, GetParam(),
                                  bytesView(expand(next, "key", "", suite_.KeySize)),
                                  bytesView(expand(next, "iv", "", suite_.IvSize))));
  // The keys are compared by their effect: the same alert sealed under both must give the same
  // bytes, which covers key and IV together.
  EXPECT_EQ(Insider::seal(step.WriteKey, ZTLS_RECORD_ALERT, "ab"),
            Insider::seal(expected, ZTLS_RECORD_ALERT, "ab"));

  // Without a request there is no reply to send, so an empty write secret is accepted and no write
  // key is made.
  ASSERT_TRUE(zrtTls13KeyUpdateReceive(GetParam(), bytesView(secret_), {},
                                       ZTLS_KEY_UPDATE_NOT_REQUESTED, &step, "test"));
  EXPECT_TRUE(step.MessageSize == 0 && !step.WriteKey.Ready);
  // The value 2 is neither of the two requests that TLS defines. The step is reused from a
  // successful call, so the check after this one shows that a refusal leaves neither key ready.
  EXPECT_FAILS(
      zrtTls13KeyUpdateSend(GetParam(), bytesView(secret_), ztlskeyupdate(2), &step, "test"),
      ZERR_VALUE);
  EXPECT_FALSE(step.ReadKey.Ready || step.WriteKey.Ready);
}

TEST_P(KeySchedule13, LabelsAtTheirLimits) {
  // HKDF can produce at most 255 blocks of the hash size, 8160 bytes for SHA-256. The extra byte
  // makes output.size() the first length that must be refused.
  std::string output(255 * size_ + 1, 0);
  auto expands = [&](size_t label, size_t context, size_t size) {
    return zrtTls13ExpandLabel(hash_, bytesView(secret_), bytesView(std::string(label, 'l')),
                               bytesView(std::string(context, 'c')), output.data(), size);
  };
  // The prefix "tls13 " takes 6 bytes, so a label of 249 fills the one-byte length exactly: 6 +
  // 249 = 255.
  ASSERT_TRUE(expands(249, 255, 255 * size_));
  // The info is assembled by hand and given to plain HKDF, so the encoding of the label is checked
  // apart from openssl's own TLS 1.3 mode.
  const std::string info = bigEndian(255 * size_, 2) +
                           prefixed(1, "tls13 " + std::string(249, 'l')) +
                           prefixed(1, std::string(255, 'c'));
  EXPECT_TRUE(output.starts_with(
      kdf("HKDF", 255 * size_, "EXPAND_ONLY", {{"key", secret_}, {"info", info}})));
  // One byte more makes 256, which no longer fits the length byte. The cases below take an empty
  // label, a context of 256 bytes and an output one byte too long.
  EXPECT_FAILS(expands(250, 0, 1), ZERR_ARGUMENT, "TLS 1.3 HkdfLabel arguments are invalid");
  EXPECT_FAILS(expands(0, 0, 1), ZERR_ARGUMENT);
  EXPECT_FAILS(expands(1, 256, 1), ZERR_ARGUMENT);
  EXPECT_FAILS(expands(1, 0, output.size()), ZERR_ARGUMENT);
  // The buffer holds far more than 64 bytes, so the hash is what gets refused here, not the room.
  EXPECT_FAILS(zrtTls13Extract(ZCRYPTO_HASH_SHA512, {}, {}, output.data(), 64), ZERR_UNSUPPORTED);
  EXPECT_FAILS(zrtTls13NextTrafficKey(GetParam(), bytesView(secret_), output.data(), size_, nullptr,
                                      nullptr),
               ZERR_ARGUMENT);
}

TEST_P(KeySchedule12, KeyBlockAndFinished) {
  const std::string client(32, 'c'), server(32, 's');
  ztls12keymaterial keys;
  ASSERT_TRUE(zrtTls12KeyBlock(GetParam(), bytesView(secret_), bytesView(transcript_),
                               bytesView(client), bytesView(server), &keys));
  // The extended master secret is seeded with the transcript hash instead of the two random
  // values, and is 48 bytes long whatever the hash.
  const std::string master = prf(secret_, "extended master secret" + transcript_, 48);
  EXPECT_EQ(textOf(keys.MasterSecret), master);
  // The key block is cut into both keys first and then both IVs, the client's before the server's.
  // Its seed has the server random first, the reverse of the argument order above.
  EXPECT_EQ(
      textOf({keys.ClientWriteKey, keys.KeySize}) + textOf({keys.ServerWriteKey, keys.KeySize}) +
          textOf({keys.ClientWriteIv, keys.IvSize}) + textOf({keys.ServerWriteIv, keys.IvSize}),
      prf(master, "key expansion" + server + client, 2 * (suite_.KeySize + suite_.IvSize)));

  uint8 finished[12];
  // The argument true selects the server's label, as the expected value shows.
  ASSERT_TRUE(zrtTls12FinishedCompute(hash_, bytesView(master), true, bytesView(transcript_),
                                      finished, sizeof finished));
  EXPECT_EQ(textOf(finished), prf(master, "server finished" + transcript_, sizeof finished));
}

}  // namespace
}  // namespace zrt::tls
