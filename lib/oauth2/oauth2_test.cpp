// The client against a transport that answers what it is told. tests/login_test.py has the whole
// flow and the built-in transport.
#include "testing/memory_testing.h"
#include "zoauth2.h"
#include "zrt/core/concat.h"

namespace zrt::test {
namespace {

using Token = Handle<zoauth2token, zoauth2TokenFree>;

// Runs the client against a scripted transport: a test sets `status` and `answer`, and reads in
// `sent` what the client asked for. A test configures a provider first and then calls connect().
class OAuth2 : public testing::Test {
 protected:
  ~OAuth2() override { zoauth2ClientUnit(&client); }

  // The transport is a plain function pointer and can't capture, so it finds the fixture through
  // HttpContext.
  void connect() {
    client.Config.HttpContext = this;
    client.Config.Http = [](cstr method, cstr url, cstr form, cstr authorization, str* body,
                            int* status, ptr context) {
      auto& self = *static_cast<OAuth2*>(context);
      // Absent arguments are logged as "-", so a log that ends in " -" proves that no
      // Authorization was passed.
      self.sent = std::string(method) + " " + url + " " + (form ? form : "-") + " " +
                  (authorization ? authorization : "-");
      *status = self.status;
      // Status 0 plays a transport that fails. A null answer is a success that leaves the body
      // unset. Otherwise the client gets a heap copy to own, and a failed copy counts as a failed
      // transport.
      return self.status != 0 && (!self.answer || (*body = concat({self.answer}).release()));
    };
  }
  std::string begin() { return takeText(zoauth2BeginLogin(&client)); }
  Token complete() {
    // The "&" in the code shows up as %26 if the form encodes it. The state is passed as a copy
    // because the call changes the client that holds it.
    return Token(zoauth2CompleteLogin(&client, "c&d", std::string(client.sState).c_str()));
  }

  // Declared first and so destroyed last, after the destructor has released the client and `sent`
  // has freed its text.
  ExpectNoLeaks noLeaks;
  zoauth2client client{};
  int status = 200;
  cstr answer = R"({"access_token":"a"})";
  std::string sent;
};

TEST_F(OAuth2, LogsInWithPkceAndCredentialsInTheBody) {
  // The id and the secret hold characters that would break a form: a space, "&", "/" and a letter
  // of two UTF-8 bytes, which becomes %C3%A9.
  zoauth2UseGithub(&client, "my id&", "s/é", "https://site/back");
  // This address already has a query, so the parameters must be joined with "&" and not with a
  // second "?".
  client.Config.AuthorizeUrl = "https://provider/go?realm=1";
  connect();
  // Copies, because a completed login empties the verifier in the client.
  std::string url = begin(), state = client.sState, verifier = client.sVerifier;
  EXPECT_EQ(url,
            "https://provider/go?realm=1&response_type=code&client_id=my%20id%26"
            "&redirect_uri=https%3A%2F%2Fsite%2Fback&state=" +
                state + "&scope=read%3Auser%20user%3Aemail&code_challenge=" + client.sChallenge +
                "&code_challenge_method=S256");
  EXPECT_EQ(state.size(), 32u);
  EXPECT_EQ(verifier.size(), 43u);

  constexpr cstr kMismatch = "state mismatch (possible CSRF)";
  // Empty, one character short, one too long, and the right length with the wrong content: a
  // comparison of prefixes or lengths alone would let one of them through.
  for (std::string wrong : {std::string(), state.substr(1), state + "x", std::string(32, 'x')}) {
    EXPECT_FAILS(zoauth2CompleteLogin(&client, "c", wrong.c_str()), ZERR_STATE, kMismatch);
  }
  // The wrong states were refused before any request went out, and they haven't spent the right
  // one, which still works next.
  EXPECT_EQ(sent, "");
  EXPECT_TRUE(complete());
  EXPECT_EQ(sent,
            "POST https://github.com/login/oauth/access_token grant_type=authorization_code"
            "&code=c%26d&redirect_uri=https%3A%2F%2Fsite%2Fback&client_id=my%20id%26"
            "&client_secret=s%2F%C3%A9&code_verifier=" +
                verifier + " -");
  EXPECT_STREQ(client.sVerifier, "");
  // A state is good for one login, so the right one fails the second time.
  EXPECT_FAILS(zoauth2CompleteLogin(&client, "c", state.c_str()), ZERR_STATE, kMismatch);
  // This would pass if a spent state were kept as empty text and merely compared.
  EXPECT_FAILS(zoauth2CompleteLogin(&client, "c", ""), ZERR_STATE, kMismatch);
}

TEST_F(OAuth2, LogsInWithANonceAndBasicCredentials) {
  zoauth2UseGoogle(&client, "a b", "c:d", "back");
  // Configured but not yet connected: the request fails before anything is sent.
  EXPECT_FAILS(zoauth2Refresh(&client, "r"), ZERR_STATE, "no transport configured");
  connect();
  std::string url = begin(), nonce = client.sNonce;
  EXPECT_TRUE(url.ends_with("&scope=openid%20email%20profile&nonce=" + nonce));
  EXPECT_NE(nonce, client.sState);
  EXPECT_TRUE(complete());
  // The Basic text decodes to "a%20b:c%3Ad". The colon within the secret is encoded, so the only
  // bare one separates the halves. The form carries no credentials here.
  EXPECT_EQ(sent,
            "POST https://oauth2.googleapis.com/token grant_type=authorization_code"
            "&code=c%26d&redirect_uri=back Basic YSUyMGI6YyUzQWQ=");
  constexpr cstr kMismatch = "nonce mismatch (possible replay)";
  // A wrong nonce doesn't spend the stored one, which is accepted next, but only once.
  EXPECT_FAILS(zoauth2NonceConsume(&client, "other"), ZERR_STATE, kMismatch);
  EXPECT_TRUE(zoauth2NonceConsume(&client, nonce.c_str()));
  EXPECT_FAILS(zoauth2NonceConsume(&client, nonce.c_str()), ZERR_STATE, kMismatch);
}

TEST_F(OAuth2, SpeaksToWechatInItsOwnWords) {
  zoauth2UseWechat(&client, "id", "pw", "back");
  connect();
  EXPECT_NE(begin().find("qrconnect?response_type=code&appid=id&"), std::string::npos);
  EXPECT_TRUE(complete());
  EXPECT_TRUE(sent.ends_with("&appid=id&secret=pw -")) << sent;
  // A refresh goes to the address that the provider's dialect names, under the same parameter
  // names as the login.
  EXPECT_TRUE(Token(zoauth2Refresh(&client, "r")));
  EXPECT_EQ(sent,
            "POST https://api.weixin.qq.com/sns/oauth2/refresh_token "
            "grant_type=refresh_token&refresh_token=r&appid=id&secret=pw -");
}

TEST_F(OAuth2, OwnsTheAddressesOfATenant) {
  // A null tenant stands for "common".
  zoauth2UseMicrosoft(&client, "id", "pw", "back", nullptr);
  EXPECT_STREQ(client.Config.Issuer, "https://login.microsoftonline.com/common/v2.0");
  std::string tenant(256, 't');
  zoauth2UseMicrosoft(&client, "id", "pw", "back", tenant.c_str());
  // Source and target are the same record, so the addresses that the client owns must outlive
  // their own replacement.
  zoauth2UseCustom(&client, &client.Config);
  EXPECT_EQ(client.Config.TokenUrl,
            "https://login.microsoftonline.com/" + tenant + "/oauth2/v2.0/token");
  // 257 characters are one too many. The client is then left unconfigured and doesn't go on with
  // the tenant before.
  zoauth2UseMicrosoft(&client, "id", "pw", "back", (tenant + "t").c_str());
  EXPECT_ERROR(ZERR_STATE, "tenant too long (max 256)");
  EXPECT_FAILS(zoauth2BeginLogin(&client), ZERR_STATE, "zoauth2BeginLogin: not configured");
}

TEST_F(OAuth2, ReadsATokenAndItsLifetime) {
  zoauth2UseGithub(&client, "id", nullptr, "back");
  connect();
  // The answer names no lifetime, so ExpiresIn stays 0 and even the largest leeway doesn't make
  // the token expire.
  EXPECT_FALSE(zoauth2TokenExpiring(Token(zoauth2Refresh(&client, "r")).get(), INT32_MAX));
  EXPECT_TRUE(sent.ends_with("&refresh_token=r&client_id=id -")) << sent;
  // Added to the present time this overflows; the expiry must stop at the maximum and not wrap
  // into the past.
  answer = R"({"access_token":"a","expires_in":9223372036854775807})";
  EXPECT_FALSE(zoauth2TokenExpiring(Token(zoauth2Refresh(&client, "r")).get(), 60));
  // A scope that is no text is skipped, and an "error" of null is no refusal.
  answer = R"({"access_token":"a","token_type":"Bearer","scope":7,"error":null,"expires_in":3600})";
  Token token(zoauth2Refresh(&client, "r"));
  EXPECT_STREQ(token->TokenType, "bearer");
  EXPECT_EQ(token->Scope, nullptr);
  EXPECT_FALSE(zoauth2TokenExpiring(token.get(), 60));
  // The bound is inclusive: with a leeway equal to the whole lifetime, the token is expiring from
  // its first second.
  EXPECT_TRUE(zoauth2TokenExpiring(token.get(), 3600));
}

TEST_F(OAuth2, TellsTheFailuresOfARequestApart) {
  constexpr int kResponse = ZOAUTH2_ERROR_TOKEN_RESPONSE, kStatus = ZOAUTH2_ERROR_TOKEN_ENDPOINT;
  enum Asked { kToken, kUser };
  // The rows follow the order of the checks. An empty "error" text still refuses, though a token
  // comes with it, and a 302 fails in spite of its token. "[]" is valid JSON but has no members.
  const struct {
    Asked asked;
    int status;
    cstr answer;
    int code;
    cstr message;
  } cases[] = {
      {kToken, 0, nullptr, ZOAUTH2_ERROR_NETWORK, "transport failed"},
      {kToken, 400, R"({"error":"invalid_grant"})", ZOAUTH2_ERROR_TOKEN_DENIED,
       "provider returned error"},
      {kToken, 200, R"({"error":"","access_token":"a"})", ZOAUTH2_ERROR_TOKEN_DENIED,
       "provider returned error"},
      {kToken, 500, "<html>", kStatus, "token endpoint returned HTTP error status"},
      {kToken, 302, R"({"access_token":"a"})", kStatus,
       "token endpoint returned HTTP error status"},
      {kToken, 200, nullptr, ZOAUTH2_ERROR_ARGUMENT, "empty token response"},
      {kToken, 200, "access_token=a", kResponse, "JSON parse failed"},
      {kToken, 200, R"({"access_token":"a","expires_in":"9"})", kResponse,
       "expires_in must be an integer"},
      {kToken, 200, "[]", kResponse, "no access_token in response"},
      {kUser, 401, "{}", kStatus, "HTTP GET returned error status"},
      {kUser, 200, "", kResponse, "empty response body"},
      {kUser, 200, "{", kResponse, "userinfo JSON parse failed"},
      {kUser, 200, "[]", kResponse, "user info must be a JSON object"},
  };
  zoauth2UseGithub(&client, "id", "pw", "back");
  connect();
  for (auto& row : cases) {
    status = row.status;
    answer = row.answer;
    // The cast gives both branches one pointer type. Only null is expected, so nothing needs
    // freeing.
    EXPECT_FALSE(row.asked == kToken ? ptr(zoauth2Refresh(&client, "r"))
                                     : zoauth2GetUserInfo(&client, "a"));
    EXPECT_EQ(zoauth2LastError(), row.code) << row.message;
    EXPECT_ERROR(ZERR_STATE, row.message);
  }
  // The status is still 200 from the last row, so the body alone marks the refusal. The provider's
  // own word is kept as the cause beneath the general message.
  answer = R"({"error":"invalid_grant"})";
  EXPECT_FALSE(zoauth2Refresh(&client, "r"));
  EXPECT_STREQ(zrtErrorMessage(zrtErrorCause(ErrorPtr(zrtTakeError()).get())), "invalid_grant");
}

TEST_F(OAuth2, SurvivesEveryFailedAllocation) {
  answer = R"({"access_token":"a","refresh_token":"r"})";
  failEachAllocation([&] {
    // Each pass must start from an empty client, also after an early return. Declared before the
    // token, this runs after the token is freed.
    Defer reset([&] { zoauth2ClientUnit(&client); });
    zoauth2UseMicrosoft(&client, "id", "pw", "back", nullptr);
    connect();
    // The setup's outcome is seen only in the configuration: without a TokenUrl it has failed.
    if (!client.Config.TokenUrl || !Owned<char>(zoauth2BeginLogin(&client))) return false;
    Token token = complete();
    return token && Token(zoauth2Refresh(&client, token->RefreshToken));
  });
}

}  // namespace
}  // namespace zrt::test
