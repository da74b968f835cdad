// Finding a key in a PEM text.
#pragma once

#include <initializer_list>

#include "common/secret.h"

namespace zrt::jwt {

// The block with the first label that the text has, or a failure with the message.
[[nodiscard]] bool findPem(std::string_view pem, std::initializer_list<cstr> labels, cstr missing,
                           zpemblock& block);
// Decodes it, too.
[[nodiscard]] bool readPem(std::string_view pem, std::initializer_list<cstr> labels, cstr missing,
                           common::PemBlock& key);

}  // namespace zrt::jwt
