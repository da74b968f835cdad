// Records and their protection, without the checks of zrt/tls_record.h on the caller's arguments.
// What the peer sent is checked here.
#pragma once

#include "zrt/core/view.h"
#include "zrt/tls/error.h"
#include "zrt/tls_record.h"

namespace zrt::tls {

constexpr size_t kRecordHeaderSize = ZTLS_RECORD_HEADER_SIZE;
constexpr size_t kMaxContent = ZTLS_RECORD_PLAINTEXT_MAX;

// What a record carries, once it is out of its protection.
struct Content {
  ztlsrecordtype type;
  ByteSpan data;
};

// As zrtTlsRecordParse. A ClientHello's record may claim any version 3.x (RFC 5246 appendix E.1).
[[nodiscard]] ztlsresult parseRecord(zbytesview input, bool maybeClientHello, ztlsrecord* record,
                                     size_t* required);

void writeRecordHeader(bytes record, ztlsrecordtype type, size_t payloadSize,
                       uint16 legacyVersion = ZTLS_VERSION_12);

void initKey(ztlsrecordkey& key, const ztlscipherinfo& suite, cbytes secret, cbytes iv);

inline uint64 recordLimit(const ztlsrecordkey& key) {
  return key.Aead == ZTLS_AEAD_AES_GCM ? ZTLS_AES_GCM_RECORD_LIMIT : UINT64_MAX;
}

// What a payload has beyond its content and padding.
inline size_t overhead(const ztlsrecordkey& key) {
  return key.ExplicitNonceSize + (key.Version == ZTLS_VERSION_13) + key.TagSize;
}

// A record is sealed where it stands: make room for `recordSize` bytes, put the content at
// `contentOffset`, and call `sealRecord`. For these three a key that is all zeros stands for the
// start of a connection, where records go unprotected.
inline size_t recordSize(const ztlsrecordkey& key, size_t contentSize) {
  return kRecordHeaderSize + overhead(key) + contentSize;
}
inline size_t contentOffset(const ztlsrecordkey& key) {
  return kRecordHeaderSize + key.ExplicitNonceSize;
}
[[nodiscard]] bool sealRecord(ztlsrecordkey& key, ztlsrecordtype type, bytes record,
                              size_t contentSize, size_t padding = 0);

// Whether the key is still good, and the header and the size are those of a record under it.
[[nodiscard]] bool checkSealed(const ztlsrecordkey& key, const ztlsrecord& record);
// The room that opening such a record needs.
inline size_t openedSize(const ztlsrecordkey& key, const ztlsrecord& record) {
  return record.Payload.Size - key.ExplicitNonceSize - key.TagSize;
}
// For a record that passed `checkSealed`. The content then lies at the start of `output`.
[[nodiscard]] bool openRecord(ztlsrecordkey& key, const ztlsrecord& record, bytes output,
                              Content* content);

}  // namespace zrt::tls
