// Finding an HTTP/1 head in a chain of network buffers.
#pragma once

#include "zrt/net_buffer.h"

namespace zrt::http {

// How many bytes at the chain's front the head parser must see to give an answer: the head if its
// end has arrived, one more than `maxHead` if it is too long, else 0. Line feeds before `from` are
// known not to end it.
size_t decisivePrefix(const znetbuf& buffer, size_t maxHead, size_t from = 0);

}  // namespace zrt::http
