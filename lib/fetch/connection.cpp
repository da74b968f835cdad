#include "fetch/connection.h"

#include "zrt/async/future.h"
#include "zrt/core/concat.h"
#include "zrt/core/error.h"
#include "zrt/tls_dial.h"

namespace zrt::fetch {
namespace {

using async::FuturePtr;

constexpr size_t kPieceSize = 16384;
// The exchange is over by then, so a peer that is slow to say good-bye gets a reset.
constexpr uint64 kClosePatienceUs = 250'000;

zfuture* startDial(const Transport& transport, bool secure, cstr host, uint16 port) {
  ztlsdialconfig config;
  zrtTlsDialConfigInit(&config);
  config.Timeout = config.Transport.Timeout = config.Stream.HandshakeTimeout = transport.uTimeoutUs;
  if (!secure) {
    return zrtNetDialAsync(transport.pEngine, transport.pResolver, host, port, &config.Transport,
                           nullptr, nullptr);
  }
  ztlsclientconfig client;
  zrtTlsClientConfigInit(&client);
  client.Verifier = transport.pVerifier;
  return zrtTlsDialAsync(transport.pEngine, transport.pResolver, host, port, &client, &config,
                         nullptr, nullptr);
}

// Many servers end without a close_notify, which for the stream is a failure. A reset, an alert or
// a damaged record is no such end: what came before it may be only a part.
bool peerHungUp() { return zrtErrorFind(zrtGetError(), "zrt.tls", ZTLS_ERROR_TRUNCATED); }

}  // namespace

Connection::~Connection() {
  if (!tls_ && !tcp_) return;
  IsolateError quiet;
  tls_ ? zrtTlsStreamClose(tls_) : zrtNetStreamClose(tcp_);
  if (!closesWithin(kClosePatienceUs)) {
    tls_ ? zrtTlsStreamAbort(tls_) : zrtNetStreamAbort(tcp_);
    closesWithin(transport_.uTimeoutUs);
  }
  zrtTlsStreamDestroy(tls_);
  zrtNetStreamDestroy(tcp_);
}

bool Connection::closesWithin(uint64 timeoutUs) {
  FuturePtr closed(tls_ ? zrtTlsStreamWaitAsync(tls_, ZTLS_STREAM_WAIT_CLOSE)
                        : zrtNetStreamWaitAsync(tcp_, ZNET_STREAM_WAIT_CLOSE));
  return closed && zrtFutureWaitFor(closed.get(), timeoutUs) == ZWAIT_OK;
}

Connection::Step Connection::await(zfuture* future) const {
  if (!future) return Step::kFailed;
  zdeadline deadline = std::min(deadline_, zrtDeadlineAfter(transport_.uTimeoutUs));
  if (zrtFutureWaitUntilCancel(future, deadline, cancel_) != ZWAIT_OK) {
    zrtFutureCancel(future);
    return Step::kTimeout;
  }
  if (zrtFutureState(future) == ZFUTURE_RESOLVED) return Step::kDone;
  if (zrtFutureState(future) != ZFUTURE_FAILED) return Step::kEnded;
  zrtSetError(zrtFutureError(future));
  return Step::kFailed;
}

Connection::Step Connection::dial(const Url& url) {
  if (!transport_.pEngine || zrtNetEngineCurrent(transport_.pEngine)) {
    return fail(ZERR_STATE).as(Step::kFailed);  // A worker would wait for itself.
  }
  Owned<char> host = concat({url.host});
  FuturePtr dial(host ? startDial(transport_, url.secure, host.get(), url.port) : nullptr);
  if (!dial) return Step::kFailed;
  // The dial keeps its time-out. Leaving before it is done could orphan a stream that has just
  // opened.
  if (zrtFutureWaitUntilCancel(dial.get(), deadline_, cancel_) != ZWAIT_OK) {
    zrtFutureCancel(dial.get());
    zrtFutureWait(dial.get());
  }
  Step step = await(dial.get());
  if (step != Step::kDone) {
    return step == Step::kFailed && zrtErrorKind(zrtGetError()) == ZERR_TIMEOUT ? Step::kTimeout
                                                                                : Step::kFailed;
  }
  if (url.secure) {
    tls_ = zrtTlsStreamRef(static_cast<ztlsstream*>(zrtFutureValue(dial.get())));
  } else {
    tcp_ = zrtNetStreamRef(static_cast<znetstream*>(zrtFutureValue(dial.get())));
  }
  return Step::kDone;
}

bool Connection::sendPiece(std::string_view piece) {
  if (tls_) {
    FuturePtr sent(zrtTlsStreamSendAsync(tls_, piece.data(), piece.size()));
    return await(sent.get()) == Step::kDone;
  }
  for (;;) {
    znetresult result = zrtNetStreamSend(tcp_, piece.data(), piece.size());
    if (result != ZNET_RESULT_AGAIN) return result == ZNET_RESULT_OK;
    FuturePtr drained(zrtNetStreamWaitAsync(tcp_, ZNET_STREAM_WAIT_DRAIN));
    if (await(drained.get()) != Step::kDone) return false;
  }
}

bool Connection::send(std::string_view data) {
  for (size_t sent = 0; sent < data.size(); sent += kPieceSize) {
    if (!sendPiece(data.substr(sent, kPieceSize))) return false;
  }
  return true;
}

Connection::Step Connection::receive(Vector<char>& input) {
  if (!input.reserve(input.size() + kPieceSize)) return Step::kFailed;
  IsolateError quiet;
  FuturePtr piece(tls_ ? zrtTlsStreamRecvAsync(tls_, kPieceSize)
                       : zrtNetStreamRecvAsync(tcp_, kPieceSize));
  Step step = await(piece.get());
  if (step != Step::kDone) return step == Step::kFailed && peerHungUp() ? Step::kEnded : step;
  zbytesview data = zrtNetBytesView(static_cast<znetbytes*>(zrtFutureValue(piece.get())));
  return input.append(asText(data)) ? Step::kDone : Step::kFailed;
}

}  // namespace zrt::fetch
