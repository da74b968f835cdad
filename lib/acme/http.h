// The library's requests: those of fetch/, with its own errors and with retries.
#pragma once

#include "acme/common.h"
#include "zacme/zacme_http.h"

namespace zrt::acme {

// True for a response of any status.
[[nodiscard]] bool exchange(zacmehttp& http, Request request, Response& response);

// The values of all Link fields, joined with ", ".
StringBuilder linksOf(const Response& response);

}  // namespace zrt::acme
