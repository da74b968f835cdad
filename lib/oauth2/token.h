// Asking the token endpoint, with a code or with a refresh token.
#pragma once

#include "oauth2/form.h"

namespace zrt::oauth2 {

// The client's id and secret, unless they travel in the Authorization field.
void addCredentials(Form& form, const zoauth2config& config);

// For a complete form and a configuration that has a ClientId.
zoauth2token* requestToken(const zoauth2config& config, cstr url, const Form& form);

}  // namespace zrt::oauth2
