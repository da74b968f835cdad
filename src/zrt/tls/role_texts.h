// The errors that the roles have in common, each in its own words.
#pragma once

#include "zrt/tls/error.h"

namespace zrt::tls {

// One table per role fills this struct, and textsOf picks between them. A new field has to be set
// in both tables: a designated initializer may leave it out under the language's rules, and a cstr
// left out is null.
struct RoleTexts {
  Call drive, keyUpdate;
  cstr isNull, hasOtherRole, hasFailed;
  cstr closedInHandshake, recordInHandshake, recordAfterHandshake;
  cstr keyUpdateNotReady, keyUpdateInvalid;
};

inline constexpr RoleTexts kClientTexts = {
    .drive = {kErrors, "drive-tls-client"},
    .keyUpdate = {kErrors, "key-update-tls-client"},
    .isNull = "TLS client session is null",
    .hasOtherRole = "TLS session is not a client",
    .hasFailed = "TLS client has failed",
    .closedInHandshake = "TLS peer closed during the client handshake",
    .recordInHandshake = "TLS client received an unexpected record during the handshake",
    .recordAfterHandshake = "TLS client received an unexpected record after the handshake",
    .keyUpdateNotReady = "TLS client KeyUpdate requires a ready session",
    .keyUpdateInvalid = "TLS client KeyUpdate request value is invalid",
};

inline constexpr RoleTexts kServerTexts = {
    .drive = {kErrors, "drive-tls-server"},
    .keyUpdate = {kErrors, "key-update-tls-server"},
    .isNull = "TLS server session is null",
    .hasOtherRole = "TLS session is not a server",
    .hasFailed = "TLS server has failed",
    .closedInHandshake = "TLS peer closed during the server handshake",
    .recordInHandshake = "TLS server received an unexpected handshake record type",
    .recordAfterHandshake = "TLS server received an unexpected record after the handshake",
    .keyUpdateNotReady = "TLS server KeyUpdate requires a ready session",
    .keyUpdateInvalid = "TLS server KeyUpdate request value is invalid",
};

// Every value but ZTLS_CLIENT yields the server's table, so the lookup has no failing case and
// needs no check by the caller. The reference is to a constant with static storage and stays valid
// for the whole run.
inline const RoleTexts& textsOf(ztlsrole role) {
  return role == ZTLS_CLIENT ? kClientTexts : kServerTexts;
}

}  // namespace zrt::tls
