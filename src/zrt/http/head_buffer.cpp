// Finding an HTTP/1 head in a chain of network buffers, which may be a TLS stream's plaintext.
#include "zrt/core/arguments.h"
#include "zrt/http.h"
#include "zrt/http1_tls.h"
#include "zrt/net/buffer.h"

namespace zrt::http {
namespace {

// How many bytes at the chain's front the parser must see to give an answer: the head if its end
// has arrived, one more than `maxHead` if it is too long, else none.
//
// A peer can have this run again for each byte that it sends, so it is one pass, whatever the
// bytes.
size_t decisivePrefix(const znetbuf& buffer, size_t maxHead) {
  constexpr uint32 kEnd = '\r' << 24 | '\n' << 16 | '\r' << 8 | '\n';
  uint32 lastFour = 0;
  size_t seen = 0;
  for (const znetblock* block = buffer.Head; block && !block->isFile(); block = block->next) {
    for (uint8 byte : std::span(block->readable().Data, std::min(block->size(), maxHead - seen))) {
      ++seen;
      lastFour = lastFour << 8 | byte;
      if (lastFour == kEnd) return seen;
    }
  }
  return buffer.Size > maxHead ? maxHead + 1 : 0;
}

template <auto parse>
zhttp1status parseChain(znetbuf* buffer, zhttp1head* head, const zhttp1limits* given,
                        zhttp1errorinfo* info, auto pullUp) {
  // The parser itself words what is wrong with the arguments.
  if (!buffer) return parse({nullptr, 1}, head, given, info);
  if (given && !Argument(given).valid()) return parse({}, head, given, info);

  znetspan span{};
  if (!zrtNetBufFront(buffer, &span) || span.Size < buffer->Size) {
    zhttp1limits limits;
    zrtHttp1LimitsInit(&limits);
    size_t size = decisivePrefix(*buffer, given ? loadUnaligned(given).MaxHead : limits.MaxHead);
    if (size && !pullUp(buffer, size, &span)) return ZHTTP1_ERROR;
    span.Size = size;
  }
  return parse({span.Data, span.Size}, head, given, info);
}

template <auto parse>
zhttp1status parsePlaintext(ztlsstream* stream, zhttp1head* head, const zhttp1limits* limits,
                            zhttp1errorinfo* info) {
  auto* plaintext = const_cast<znetbuf*>(zrtTlsStreamBuffer(stream));
  if (!plaintext) return ZHTTP1_ERROR;
  // The stream's own, which wipes the blocks that it copies from.
  auto pullUp = [&](znetbuf*, size_t size, znetspan* span) {
    return zrtTlsStreamPullup(stream, size, span);
  };
  zhttp1status status = parseChain<parse>(plaintext, head, limits, info, pullUp);
  bool stuck = status == ZHTTP1_MORE && plaintext->Size && !zrtTlsStreamReadMore(stream);
  return stuck ? ZHTTP1_ERROR : status;
}

}  // namespace
}  // namespace zrt::http

using namespace zrt::http;

zhttp1status zrtHttp1RequestParseBuffer(znetbuf* buffer, zhttp1head* head,
                                        const zhttp1limits* limits, zhttp1errorinfo* info) {
  return parseChain<zrtHttp1RequestParse>(buffer, head, limits, info, zrtNetBufPullup);
}

zhttp1status zrtHttp1ResponseParseBuffer(znetbuf* buffer, zhttp1head* head,
                                         const zhttp1limits* limits, zhttp1errorinfo* info) {
  return parseChain<zrtHttp1ResponseParse>(buffer, head, limits, info, zrtNetBufPullup);
}

zhttp1status zrtHttp1RequestParseTls(ztlsstream* stream, zhttp1head* head,
                                     const zhttp1limits* limits, zhttp1errorinfo* info) {
  return parsePlaintext<zrtHttp1RequestParse>(stream, head, limits, info);
}

zhttp1status zrtHttp1ResponseParseTls(ztlsstream* stream, zhttp1head* head,
                                      const zhttp1limits* limits, zhttp1errorinfo* info) {
  return parsePlaintext<zrtHttp1ResponseParse>(stream, head, limits, info);
}
