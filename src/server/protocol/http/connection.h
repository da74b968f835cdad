// One connection of an HTTP server, which takes its requests strictly one after another.
//
// A request is answered only when its whole body is in the receive buffer, and only when the
// response before it has left the send queue. So a script never waits for input, always has the
// whole write limit, and a client that doesn't read holds one response at most. The stream's
// turn, which is of bounded length, does the sending, so a long pipeline shares its worker too.
//
// The stream raises no event from inside a call and outlives its callbacks, so nothing here is
// re-entered or needs a reference.
#pragma once

#include "server/protocol/connection.h"
#include "server/protocol/http/service.h"
#include "server/protocol/http/static_files.h"

namespace cvn {

class HttpConnection final : public Connection {
 public:
  HttpConnection(znetstream* stream, Use use, HttpService& service);

 private:
  static HttpConnection& of(znetstream* stream) {
    return static_cast<HttpConnection&>(*stream->keeper);
  }

  void serve();
  bool serveNext();
  uint16 begin();
  uint16 awaitBody();
  bool answer();
  CVN_RequestResult callScript(const Site& site);
  void handOver();

  StaticFiles files() const;

  HttpService& service_;
  zrt::Owned<HttpRequest> request_;  // Between turns, only while its body is awaited.
  bool inputEnded_ = false;
};

}  // namespace cvn
