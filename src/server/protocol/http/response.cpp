/*
 * Writes the status line and header fields of a response into the transport's buffer and queues
 * the body by one of three routes: copied in behind the head, as a reference to lasting memory, or
 * as a range of a file. The routes share sendHead(), which reserves room, fills it and commits it
 * in one go. A HEAD request gets the same head, Content-Length included, without the body.
 */
#include "server/protocol/http/response.h"

#include <charconv>

#include "platform/file.h"
#include "zrt/core/ascii.h"
#include "zrt/core/view.h"

namespace cvn {
namespace {

using namespace zrt;

constexpr std::pair<std::string_view, std::string_view> kContentTypes[] = {
    {".html", kHtml},
    {".htm", kHtml},
    {".css", "text/css; charset=utf-8"},
    {".js", "text/javascript; charset=utf-8"},
    {".mjs", "text/javascript; charset=utf-8"},
    {".wasm", "application/wasm"},
    {".json", "application/json; charset=utf-8"},
    {".txt", "text/plain; charset=utf-8"},
    {".xml", "application/xml; charset=utf-8"},
    {".svg", "image/svg+xml"},
    {".png", "image/png"},
    {".jpg", "image/jpeg"},
    {".jpeg", "image/jpeg"},
    {".gif", "image/gif"},
    {".ico", "image/x-icon"},
    {".pdf", "application/pdf"},
    {".woff", "font/woff"},
    {".woff2", "font/woff2"},
    {".mp4", "video/mp4"},
    {".zip", "application/zip"},
};

// The result points into `digits`, which has to outlive it. Twenty places are enough for the
// largest uint64, 18446744073709551615.
std::string_view decimal(uint64 number, char (&digits)[20]) {
  return {digits, std::to_chars(digits, std::end(digits), number).ptr};
}

// A read may yield less than was asked, so the next one goes on at offset `done`. A step of 0
// means that the file ended before `size`, as when it has shrunk since its size was taken.
bool readWhole(int file, uint8* buffer, size_t size) {
  for (size_t done = 0, step; done < size; done += step) {
    if (platform::readFile(file, done, buffer + done, size - done, &step) != 0 || step == 0) {
      return false;
    }
  }
  return true;
}

}  // namespace

std::string_view contentTypeOf(std::string_view path) {
  // Only the last dot counts, so "a.tar.zip" is a zip. A dot in a directory's name, as in
  // "v1.2/readme", gives ".2/readme", which matches nothing.
  size_t dot = path.rfind('.');
  for (auto [extension, type] : kContentTypes) {
    if (dot != 0 && dot != path.npos && ascii::equalFold(path.substr(dot), extension)) return type;
  }
  return "application/octet-stream";
}

// Queues the head, and behind it `inlineSize` bytes that `fill` writes; all of that or nothing.
template <class Fill>
bool Response::sendHead(uint64 length, size_t inlineSize, Fill fill) const {
  char statusDigits[20], lengthDigits[20];
  const std::string_view pieces[] = {
      request.Version == ZHTTP_VERSION_1_0 ? "HTTP/1.0 " : "HTTP/1.1 ",
      decimal(status, statusDigits),
      " ",
      asText(zrtHttpStatusText(status)),
      "\r\nContent-Length: ",
      decimal(length, lengthDigits),
      "\r\nContent-Type: ",
      contentType,
      request.Flags & ZHTTP1_KEEP_ALIVE ? "\r\n" : "\r\nConnection: close\r\n",
      extraFields,
      "\r\n"};
  // The size is summed up first, so that head and inline body fit in one reservation.
  size_t size = inlineSize;
  for (std::string_view piece : pieces) size += piece.size();

  uint8* next = transport.reserve(size);
  bool queued = next != nullptr;
  if (queued) {
    for (std::string_view piece : pieces) next = std::copy(piece.begin(), piece.end(), next);
    queued = inlineSize == 0 || fill(next);
    // If `fill` fails, nothing is committed: the head has already promised a length that can't be
    // kept.
    transport.commit(queued ? size : 0);
  }
  if (!queued) transport.close();
  return queued;
}

// The pointer that std::copy returns counts as true, so this `fill` can't fail.
void Response::sendCopy(std::string_view body) const {
  sendHead(body.size(), wantsBody() ? body.size() : 0,
           [&](uint8* room) { return std::copy(body.begin(), body.end(), room); });
}

void Response::sendLasting(zbytesview body) const {
  if (body.Size <= kInlineLimit || !wantsBody()) return sendCopy(asText(body));
  if (sendHead(body.Size, 0, [](uint8*) { return true; }) && !transport.sendLasting(body)) {
    transport.close();
  }
}

// With 16384 bytes the file is read in behind the head, with 16385 it is queued as a range. A HEAD
// request has `toSend` 0 whatever the length, so it counts as small and leaves the descriptor with
// `file`.
void Response::sendFile(file::ServedFile& file) const {
  uint64 length = file.info.Size, toSend = wantsBody() ? length : 0;
  bool small = toSend <= kInlineLimit;
  auto read = [&](uint8* room) { return readWhole(file.descriptor.get(), room, toSend); };
  if (sendHead(length, small ? toSend : 0, read) && !small &&
      !transport.sendFile(std::move(file.descriptor), length)) {
    transport.close();
  }
}

}  // namespace cvn
