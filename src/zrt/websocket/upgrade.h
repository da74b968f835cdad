// What the two sides of the opening handshake share: the names of its fields, and questions to a
// head.
#pragma once

#include "zrt/http/list.h"
#include "zrt/websocket/errors.h"
#include "zrt/websocket_upgrade.h"

namespace zrt::websocket {

inline constexpr std::string_view kVersionField = "Sec-WebSocket-Version";
inline constexpr std::string_view kKeyField = "Sec-WebSocket-Key";
inline constexpr std::string_view kAcceptField = "Sec-WebSocket-Accept";
inline constexpr std::string_view kProtocolField = "Sec-WebSocket-Protocol";
inline constexpr std::string_view kExtensionsField = "Sec-WebSocket-Extensions";

inline bool isHost(zstrview value) { return value.Size && zrtHttpHostValid(value); }

// A copy of a caller's head. A "no" from it may leave an error behind, for the caller to replace.
class UpgradeHead : public zhttp1head {
 public:
  // Checks the head, which may be hand-made, and that `result` lies apart from it.
  [[nodiscard]] bool load(const zhttp1head* source, zhttpkind kind, const zwsupgrade* result,
                          const Call& call);

  http::Fields fields() const { return {Fields, FieldCount}; }
  size_t count(std::string_view name) const;
  // The value of the field, if there is exactly one.
  const zstrview* only(std::string_view name) const;

  // Whether "websocket" is among the protocols of Upgrade, or the only one.
  bool upgradesToWebSocket(bool alone) const;
  bool connectionUpgrades() const;
  bool hasBodyFraming() const { return count("Content-Length") || count("Transfer-Encoding"); }

  // Shows each extension to `visit`. False, with an error, for bad syntax and when `visit` says so.
  [[nodiscard]] bool forEachExtension(auto visit) const {
    for (const zhttpfield& field : fields()) {
      if (!http::hasName(field, kExtensionsField)) continue;
      zwsextension extension;
      size_t offset = 0;
      while (zhttpnext next = zrtWsExtensionNext(field.Value, &offset, &extension)) {
        if (next == ZHTTP_NEXT_ERROR || !visit(extension)) return false;
      }
    }
    return true;
  }
};

// A rule for the peer's head.
[[nodiscard]] inline bool require(const Call& call, bool holds, int32 code, cstr message) {
  return holds || call.failPeer(code, message);
}

// Makes a response that passes its check a part of the result.
[[nodiscard]] bool agreeOnDeflate(const zwsdeflate& offer, const zwsdeflate& response,
                                  zwsupgrade& upgrade);

}  // namespace zrt::websocket
