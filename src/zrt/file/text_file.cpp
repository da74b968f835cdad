// Whole files of Unicode text. Valid UTF-8 passes through without a second copy.
#include <cstring>

#include "zrt/core/view.h"
#include "zrt/file/file.h"
#include "zrt/text/unicode.h"

namespace zrt::file {
namespace {

// As unsigned numbers, negative values become huge, so one comparison checks both ends of each
// range.
bool areTextOptions(zencoding encoding, zutfpolicy policy) {
  return uint32(encoding) <= ZENCODING_UTF32_BE && uint32(policy) <= ZUTF_REPLACE;
}

// The error already pending becomes the cause of this one, so call it straight after the step that
// failed.
Failed failText(cstr operation, cstr message) {
  return kFileErrors.wrap(ZFILE_ERROR_TEXT, operation, message, ZERR_VALUE);
}

// Sets `*valid`. Invalid text is an error unless the policy is to mend it.
bool checkUtf8(zbytesview text, zutfpolicy policy, cstr operation, bool* valid) {
  size_t offset;
  *valid = zrtUtf8Valid(strView(asText(text)), &offset);
  // Success with `*valid` still false tells the caller to go through the transcoder, which does
  // the replacing.
  if (*valid || policy == ZUTF_REPLACE) return true;
  text::failInvalidUnicode(operation, offset);
  return failText(operation, "invalid UTF-8 text");
}

// Settles the encoding and takes the byte-order mark off the text.
bool identify(zbytesview* text, zencoding* encoding) {
  auto failEncoding = [](cstr message) {
    return kFileErrors.fail(ZERR_VALUE, ZFILE_ERROR_TEXT, "read-text", message);
  };
  size_t markSize;
  // A mark settles an unknown encoding but must agree with a requested one. The bytes ff fe 41 00
  // become UTF-16 LE with two bytes of text left; had UTF-16 BE been requested, they would be an
  // error.
  if (zencoding marked = zrtEncodingBom(*text, &markSize)) {
    if (*encoding && *encoding != marked) {
      return failEncoding("the file BOM conflicts with the requested encoding");
    }
    *encoding = marked;
    *text = {text->Data + markSize, text->Size - markSize};
  } else if (!*encoding) {
    *encoding = text->Size ? zrtEncodingGuess(*text).Encoding : ZENCODING_UTF8;
  }
  return *encoding || failEncoding("the file is not valid detectable Unicode text");
}

bool writeText(bool (*write)(cstr, zbytesview), cstr operation, cstr path, zstrview text,
               zencoding encoding, zutfpolicy policy, bool withMark) {
  // Reading may leave the encoding unknown and detect it, but a writer has to name one.
  if (!isValid(text) || !encoding || !areTextOptions(encoding, policy)) return fail(ZERR_ARGUMENT);
  zbytesview source = bytesView(asText(text));
  bool ready = false;
  // Only UTF-8 without a mark can be written as it stands. In the other cases `ready` stays false
  // and the text is transcoded.
  if (encoding == ZENCODING_UTF8 && !withMark && !checkUtf8(source, policy, operation, &ready)) {
    return false;
  }
  if (ready) return write(path, source);

  size_t size;
  Owned<uint8> encoded(zrtTranscode(source, ZENCODING_UTF8, encoding, policy, withMark, &size));
  if (!encoded) return failText(operation, "failed to encode the UTF-8 text");
  return write(path, {encoded.get(), size});
}

}  // namespace
}  // namespace zrt::file

using namespace zrt;
using namespace zrt::file;

str zrtFileReadText(cstr path, zencoding encoding, zutfpolicy policy, size_t* size) {
  return zrtFileReadTextLimit(path, encoding, policy, SIZE_MAX, size);
}

str zrtFileReadTextLimit(cstr path, zencoding encoding, zutfpolicy policy, size_t limit,
                         size_t* size) {
  if (size) *size = 0;
  if (!areTextOptions(encoding, policy)) return fail(ZERR_ARGUMENT);
  zbytesview text;
  Owned<uint8> content(zrtFileReadAllLimit(path, limit, &text.Size));
  // `text` only borrows from `content`. identify() may move its start past the mark, while
  // `content` keeps the address that has to be freed.
  text.Data = content.get();
  if (!content || !identify(&text, &encoding)) return nullptr;

  bool ready = false;
  if (encoding == ZENCODING_UTF8 && !checkUtf8(text, policy, "read-text", &ready)) return nullptr;
  if (ready) {
    // Closes the gap left by the mark, since the result must start where the allocation does. For
    // ef bb bf 61 the size is 1, and two bytes move to the front: the letter and the terminator
    // after it. The ranges may overlap, so memcpy would not do.
    std::memmove(content.get(), text.Data, text.Size + 1);
    if (size) *size = text.Size;
  } else {
    // The argument is evaluated before reset() frees the old buffer, which `text` still points
    // into.
    content.reset(zrtTranscode(text, encoding, ZENCODING_UTF8, policy, false, size));
    if (!content) return failText("read-text", "failed to decode the file as Unicode text");
  }
  return reinterpret_cast<str>(content.release());
}

bool zrtFileWriteText(cstr path, zstrview text, zencoding encoding, zutfpolicy policy,
                      bool withMark) {
  return writeText(zrtFileWriteAll, "write-text", path, text, encoding, policy, withMark);
}

bool zrtFileWriteTextAtomic(cstr path, zstrview text, zencoding encoding, zutfpolicy policy,
                            bool withMark) {
  return writeText(zrtFileWriteAtomic, "write-text-atomic", path, text, encoding, policy, withMark);
}
