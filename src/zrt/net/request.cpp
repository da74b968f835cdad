/*
 * Keeps the requests in flight and turns one that has ended into an event. A new request takes a
 * spare record or a fresh block with room for its spans behind it, and finishing copies it into
 * the event before the record is kept as a spare or destroyed. The spares are chained through
 * nextInIndex, so a record must leave the index before it joins them.
 */
#include "zrt/net/request.h"

namespace zrt::net {
namespace {

// Every record has room for this many spans, and only those without more are kept as spares.
constexpr size_t kUsualSpans = 4;

}  // namespace

RequestTable::~RequestTable() {
  index_.clear([](Request* request) {
    closeQuietly(request->accepted);
    destroy(request);
  });
  while (spares_) destroy(std::exchange(spares_, spares_->nextInIndex));
}

Request* RequestTable::add(uint64 id, size_t spanCount) {
  Request* request;
  if (spares_ && spanCount <= kUsualSpans) {
    // The link to the next spare is read before Request{} overwrites it.
    request = new (std::exchange(spares_, spares_->nextInIndex)) Request{};
    spareCount_--;
  } else {
    // One span still gets room for four, so that the record can be a spare later; six get room for
    // six.
    request = new (onHeap(std::max(spanCount, kUsualSpans) * sizeof(znetspan))) Request{};
    if (!request) return nullptr;
  }
  request->id = id;
  request->spanCount = spanCount;
  index_.insert(request);
  return request;
}

znetportevent RequestTable::finish(Request& request) {
  const Outcome& outcome = request.outcome;
  znetportevent event{.Type = request.type,
                      .Result = outcome.result,
                      .SystemCode = outcome.systemCode,
                      .Bytes = outcome.bytes,
                      .Id = request.id,
                      .Socket = request.socket,
                      .Accepted = request.accepted,
                      .Address = request.address,
                      .Meta = request.meta,
                      .DgramError = request.error,
                      .User = request.user};
  if (outcome.result == ZNET_RESULT_ERROR) event.Flags = ZNET_PORT_EVENT_ERROR;
  if (outcome.result == ZNET_RESULT_CLOSED) event.Flags = ZNET_PORT_EVENT_EOF;

  index_.remove(&request);
  if (request.spanCount <= kUsualSpans && spareCount_ < spareLimit_) {
    request.nextInIndex = std::exchange(spares_, &request);
    spareCount_++;
  } else {
    destroy(&request);
  }
  return event;
}

}  // namespace zrt::net
