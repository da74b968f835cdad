// One P-256 key in its three forms, and tokens of any content.
#pragma once

#include <string>

#include "jwt/base64url.h"

namespace zrt::test {

inline constexpr cstr kPrivateKey = R"(
-----BEGIN EC PRIVATE KEY-----
MHcCAQEEIGkc5e840I7g2YbWXWNgu3uwv5klp+VCNLNyQ8vNjyOzoAoGCCqGSM49
AwEHoUQDQgAErQX9qi80diVCdyIGyJfBm3HcU/MH+8Zk95FnwmeN8rIGupVFaJXx
miiGXKmUDVb9DNpzBjlE7kG0gEJzIQl87g==
-----END EC PRIVATE KEY-----)";
inline constexpr cstr kPublicKey = R"(
-----BEGIN PUBLIC KEY-----
MFkwEwYHKoZIzj0CAQYIKoZIzj0DAQcDQgAErQX9qi80diVCdyIGyJfBm3HcU/MH
+8Zk95FnwmeN8rIGupVFaJXxmiiGXKmUDVb9DNpzBjlE7kG0gEJzIQl87g==
-----END PUBLIC KEY-----)";
inline const std::string kKeyMembers = R"("kty":"EC","crv":"P-256",
  "x":"rQX9qi80diVCdyIGyJfBm3HcU_MH-8Zk95FnwmeN8rI",
  "y":"BrqVRWiV8ZoohlyplA1W_QzacwY5RO5BtIBCcyEJfO4")";

inline std::string base64Url(std::string_view data) {
  text::StringBuilder text;
  jwt::appendBase64Url(text, bytesView(data));
  return text.c_str();
}

inline std::string forge(std::string_view header, std::string_view claims = "{}",
                         std::string_view signature = "") {
  return base64Url(header) + "." + base64Url(claims) + "." + base64Url(signature);
}

}  // namespace zrt::test
