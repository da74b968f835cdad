// One connection of an HTTP server, which takes its requests strictly one after another.
//
// A request is answered only when its whole body is in the receive buffer, and only when the
// response before it has left the send queue. So a script never waits for input, always has the
// whole write limit, and a client that doesn't read holds one response at most. The stream's
// turn, which is of bounded length, does the sending, so a long pipeline shares its worker too.
//
// After a reload it moves to the new generation between two requests; closing it would race with a
// request that is on its way. It waits for an empty queue, which may borrow the old script's
// memory.
#pragma once

#include "server/protocol/connection.h"
#include "server/protocol/http/service.h"
#include "server/protocol/http/static_files.h"
#include "server/protocol/http/visitor.h"

namespace cvn {

class HttpConnection final : public Connection {
 public:
  explicit HttpConnection(Arrival arrival);

 private:
  void onInput() override { serve(); }
  void onInputEnd() override { serve(); }
  void onDrain() override { serve(); }
  void inputEnded() override;
  void onOutdated() override;
  void dismiss() override;
  bool mayRest() const override;

  void serve();
  bool serveNext();
  bool hasOnlyHead(Verdict verdict) const;
  Verdict begin();
  Verdict awaitBody();
  bool answer();
  CVN_RequestResult callScript(const Site& site);
  bool conclude(CVN_RequestResult result, bool answered);
  void handOver();

  HttpService& service() const { return static_cast<HttpService&>(*generation().service()); }
  HttpService::Desk& desk() const { return service().deskOf(transport().wire().worker()); }
  StaticFiles files() const;

  zrt::Owned<HttpRequest> request_;  // Between turns, only while its body is awaited.
  Visitor visitor_;
  bool inputEnded_ = false;
  bool handedOver_ = false;
};

}  // namespace cvn
