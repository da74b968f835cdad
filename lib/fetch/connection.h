// A TCP or TLS stream for a caller who blocks. No wait is longer than the transport's time-out, nor
// goes on beyond the deadline or when the token, which may be null, is requested.
#pragma once

#include "fetch/transport.h"
#include "fetch/url.h"
#include "zrt/core/vector.h"
#include "zrt/core/view.h"
#include "zrt/tls_stream.h"

namespace zrt::fetch {

class Connection {
 public:
  enum class Step { kDone, kTimeout, kEnded, kFailed };

  Connection(const Transport& transport, zcancel* cancel, zdeadline deadline)
      : transport_(transport), cancel_(cancel), deadline_(deadline) {}
  Connection(const Connection&) = delete;
  // Returns when the stream has closed, so that an engine may be stopped next.
  ~Connection();

  // For kFailed the reason is the current error.
  [[nodiscard]] Step dial(const Url& url);
  [[nodiscard]] bool send(std::string_view data);
  // Appends at least one byte.
  [[nodiscard]] Step receive(Vector<char>& input);

 private:
  Step await(zfuture* future) const;
  bool sendPiece(std::string_view piece);
  bool closesWithin(uint64 timeoutUs);

  const Transport& transport_;
  zcancel* const cancel_;
  const zdeadline deadline_;
  // At most one of them.
  znetstream* tcp_ = nullptr;
  ztlsstream* tls_ = nullptr;
};

}  // namespace zrt::fetch
