// Closing a socket without cutting off what was sent on it.
//
// When a socket is closed with input unread, or more arrives afterwards, the kernel resets the
// connection. That drops what it had yet to deliver, and on some systems also what the peer had
// received and not yet read. Nobody can know whether more input is on its way, so the way out is to
// end the sending direction only, and to discard input until the peer has ended too.
#pragma once

#include "zrt/net/socket.h"

namespace zrt::net {

// How long a peer is given to notice the end.
constexpr uint64 kLingerTime = 2'000'000;

// One receive into nowhere: OK if there was input, AGAIN if not, and CLOSED if none can come.
znetresult discardSome(Socket& socket);

// On the socket's worker, which goes on alone: it closes the socket when the peer has ended, or
// after kLingerTime, or up to half a minute later while bytes are undelivered. This does not pin
// the engine, whose stop closes the socket at once. The socket has no operation pending.
void closeInBackground(SocketPtr socket);

}  // namespace zrt::net
