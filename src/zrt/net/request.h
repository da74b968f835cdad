// The operations that were submitted through a port's public calls. Such a request has no `done`
// procedure, which tells it from the records that network objects embed; it becomes an event.
#pragma once

#include <span>

#include "zrt/net/id_index.h"
#include "zrt/net/socket.h"
#include "zrt/net_port.h"

namespace zrt::net {

struct Request : Operation {
  static Request& of(Operation& operation) { return static_cast<Request&>(operation); }

  // They follow the record, as znetspan or znetwspan.
  template <class Span>
  std::span<Span> spans() {
    return {reinterpret_cast<Span*>(this + 1), spanCount};
  }

  znetporteventtype type;
  uint64 id;
  ptr user;
  znetaddr address;
  znetdgrammeta meta;
  znetdgramerror error;
  znetdgramcontrol control;
  struct {
    int descriptor;
    uint64 offset;
    size_t size;  // Of a range to send.
  } file;
  size_t spanCount;
  Request* nextInIndex;
};

// Owns the requests in flight, and a few spare records.
class RequestTable {
 public:
  explicit RequestTable(size_t spareLimit) : spareLimit_(spareLimit) {}
  ~RequestTable();

  [[nodiscard]] bool open() { return index_.open(); }

  size_t size() const { return index_.size(); }
  Request* find(uint64 id) { return index_.find(id); }

  // A zeroed request with an identity that is not in use, or null.
  Request* add(uint64 id, size_t spanCount);
  // Removes a request that has ended and returns its event.
  znetportevent finish(Request& request);

 private:
  IdIndex<Request> index_;
  Request* spares_ = nullptr;
  size_t spareCount_ = 0;
  const size_t spareLimit_;
};

}  // namespace zrt::net
