// Conversion between the Unicode forms and encodings. There is one engine, which works on bytes: a
// form in memory is the little-endian encoding of its unit.
#include "zrt/core/concat.h"
#include "zrt/string.h"
#include "zrt/text/encoding.h"
#include "zrt/text/strings.h"

using namespace zrt;
using namespace zrt::text;
using std::string_view;

namespace {

// One conversion as a value. `run` does the work for both kinds of caller: into a given buffer, or
// twice for a new block, first to measure and then to write. The encodings are held by reference
// and must outlive it.
struct Conversion {
  // With a null target it measures. The result counts bytes.
  zutfresult run(string_view source, char* target, size_t capacity) const {
    size_t read = 0, written = 0;
    while (read < source.size()) {
      Decoded decoded = from.decode(source.substr(read));
      // The source is the whole text, so a sequence cut short at its end counts as invalid too.
      if (decoded.status != ZUTF_OK) {
        if (policy == ZUTF_STRICT) {
          // Turns bytes into the caller's units: with UTF-16 in memory, byte 6 is unit 3.
          failInvalidUnicode(operation, read / offsetUnit);
          return {ZUTF_INVALID, read, written, read};
        }
        // One replacement stands for the decoded.length bytes that are skipped below.
        decoded.scalar = kReplacementScalar;
      }
      char encoded[4];
      size_t length = to.encode(decoded.scalar, encoded);
      if (target) {
        // `written` never exceeds `capacity`, so the subtraction cannot wrap. Stopping before the
        // scalar that does not fit leaves no partial sequence, and `read` tells where to go on.
        if (length > capacity - written) return {ZUTF_NO_SPACE, read, written, ZRT_NPOS};
        put(target + written, {encoded, length});
      }
      read += decoded.length;
      written += length;
    }
    return {ZUTF_OK, read, written, ZRT_NPOS};
  }

  // A new block of the mark, the text and a zero unit. `size` leaves out the last, in bytes.
  char* runNew(string_view source, string_view mark, size_t* size) const {
    // Valid UTF-8 that stays UTF-8 is copied in one go. An invalid text takes the long way, where
    // the policy decides what becomes of it.
    if (&from == &to && to.unitSize == 1 && isUtf8(source)) {
      char* copy = concat({mark, source}).release();
      if (copy) *size = mark.size() + source.size();
      return copy;
    }
    // Measuring has no capacity to run out of, so only the strict policy can fail here, and it has
    // then set the error.
    zutfresult measured = run(source, nullptr, 0);
    if (measured.Status != ZUTF_OK) return nullptr;
    size_t total = mark.size() + measured.Written;
    // The zero at the end is a full unit, which is four bytes for UTF-32.
    auto* block = static_cast<char*>(zrtMalloc(total + to.unitSize));
    if (!block) return nullptr;
    // The second pass sees the same input and so writes exactly the measured count, right after
    // the mark.
    run(source, put(block, mark), measured.Written);
    std::fill_n(block + total, to.unitSize, 0);
    *size = total;
    return block;
  }

  const Encoding& from;
  const Encoding& to;
  zutfpolicy policy;
  cstr operation;
  size_t offsetUnit;  // The bytes that an error's offset counts as one.
};

// The value comes from callers of the C interface, where an enum can hold any number.
bool isPolicy(zutfpolicy policy) { return policy == ZUTF_STRICT || policy == ZUTF_REPLACE; }

// A byte becomes four at most, so below this size no count can wrap.
constexpr size_t kMaxSourceBytes = SIZE_MAX / 8;

// The conversion from the units of a view to those of `To`.
template <class View, class To>
class Forms {
 public:
  // Passing `kFrom` as the offset unit makes errors count units of the source instead of bytes.
  Forms(View source, zutfpolicy policy)
      : source_(source), conversion_{form(kFrom), form(sizeof(To)), policy, kOperation, kFrom} {}

  zutfresult into(To* target, size_t capacity) const {
    constexpr zutfresult kRefused{ZUTF_INVALID, 0, 0, 0};
    // A null target is allowed only with capacity 0, which asks for the size alone.
    if (!isUsable() || (!target && capacity)) return fail(ZERR_ARGUMENT).as(kRefused);
    // Must come before the multiplications below, which could wrap.
    if (isTooLarge() || capacity > SIZE_MAX / sizeof(To)) {
      return failUnicodeOverflow(kOperation).as(zutfresult{ZUTF_OVERFLOW, 0, 0, ZRT_NPOS});
    }
    Region room(target, capacity * sizeof(To));
    // The output can grow faster than the input is read, so a shared block would lose source units
    // before they are decoded.
    if (room.overlaps(source_)) return fail(ZERR_ARGUMENT).as(kRefused);
    auto [status, read, written, error] =
        conversion_.run(sourceBytes(), reinterpret_cast<char*>(target), room.size);
    // The engine counts bytes and the caller units: the two bytes of "é" become one UTF-16 unit,
    // so read is 2 / 1 and written 2 / 2. ZRT_NPOS means no error and must not be divided.
    return {status, read / kFrom, written / sizeof(To), error == ZRT_NPOS ? error : error / kFrom};
  }

  To* intoNew(size_t* size) const {
    // Comes first because the byte length of such a view could wrap. A null view with a length
    // passes on to `isUsable`, which makes it an argument error.
    if (source_.Data && isTooLarge()) return failUnicodeOverflow(kOperation);
    if (!isOptionalOutput(size, source_)) return fail(ZERR_ARGUMENT);
    // From here on, a failure leaves the size at 0.
    setOptional(size, 0);
    if (!isUsable()) return fail(ZERR_ARGUMENT);
    size_t byteCount = 0;
    char* block = conversion_.runNew(sourceBytes(), {}, &byteCount);
    // `runNew` leaves the count alone when it fails, so this stores 0 beside a null result.
    setOptional(size, byteCount / sizeof(To));
    return reinterpret_cast<To*>(block);
  }

 private:
  static constexpr size_t kFrom = sizeof(*View::Data);
  static constexpr cstr kOperations[3][3] = {{nullptr, "utf8_to_utf16", "utf8_to_utf32"},
                                             {"utf16_to_utf8", nullptr, "utf16_to_utf32"},
                                             {"utf32_to_utf8", "utf32_to_utf16", nullptr}};
  // Unit sizes 1, 2 and 4 halve to the indices 0, 1 and 2. The diagonal is null, as no function
  // here converts a form to itself.
  static constexpr cstr kOperation = kOperations[kFrom / 2][sizeof(To) / 2];

  static const Encoding& form(size_t unitSize) {
    constexpr zencoding kNames[] = {ZENCODING_UTF8, ZENCODING_UTF16_LE, ZENCODING_UTF32_LE};
    return *Encoding::find(kNames[unitSize / 2]);
  }

  // An empty view may have a null pointer.
  bool isUsable() const { return isPolicy(conversion_.policy) && (source_.Data || !source_.Size); }
  // Divides the limit instead of multiplying the size, which could wrap.
  bool isTooLarge() const { return source_.Size > kMaxSourceBytes / kFrom; }
  string_view sourceBytes() const {
    return {reinterpret_cast<const char*>(source_.Data), source_.Size * kFrom};
  }

  View source_;
  Conversion conversion_;
};

template <class View, class To>
zutfresult convert(View source, To* target, size_t capacity, zutfpolicy policy) {
  return Forms<View, To>(source, policy).into(target, capacity);
}

// `To` comes first so that callers name it alone and `View` is deduced.
template <class To, class View>
To* convertNew(View source, zutfpolicy policy, size_t* size) {
  return Forms<View, To>(source, policy).intoNew(size);
}

// A null text has length 0, so the functions below turn it into an empty string, not an error.
zutf16view viewOf(const uint16* text) { return {text, zrtUtf16Len(text)}; }
zutf32view viewOf(const uint32* text) { return {text, zrtUtf32Len(text)}; }

}  // namespace

// Like the other Buffer functions, this writes no terminating zero and returns counts in units of
// each side.
zutfresult zrtUtf8To16Buffer(zstrview source, uint16* target, size_t capacity, zutfpolicy policy) {
  return convert(source, target, capacity, policy);
}

zutfresult zrtUtf8To32Buffer(zstrview source, uint32* target, size_t capacity, zutfpolicy policy) {
  return convert(source, target, capacity, policy);
}

zutfresult zrtUtf16To8Buffer(zutf16view source, char* target, size_t capacity, zutfpolicy policy) {
  return convert(source, target, capacity, policy);
}

zutfresult zrtUtf16To32Buffer(zutf16view source, uint32* target, size_t capacity,
                              zutfpolicy policy) {
  return convert(source, target, capacity, policy);
}

zutfresult zrtUtf32To8Buffer(zutf32view source, char* target, size_t capacity, zutfpolicy policy) {
  return convert(source, target, capacity, policy);
}

zutfresult zrtUtf32To16Buffer(zutf32view source, uint16* target, size_t capacity,
                              zutfpolicy policy) {
  return convert(source, target, capacity, policy);
}

// The block comes from zrtMalloc, belongs to the caller and ends in a zero unit that `size` does
// not count. Null means failure, with the error set.
uint16* zrtUtf8ViewTo16(zstrview source, zutfpolicy policy, size_t* size) {
  return convertNew<uint16>(source, policy, size);
}

uint32* zrtUtf8ViewTo32(zstrview source, zutfpolicy policy, size_t* size) {
  return convertNew<uint32>(source, policy, size);
}

str zrtUtf16ViewTo8(zutf16view source, zutfpolicy policy, size_t* size) {
  return convertNew<char>(source, policy, size);
}

uint32* zrtUtf16ViewTo32(zutf16view source, zutfpolicy policy, size_t* size) {
  return convertNew<uint32>(source, policy, size);
}

str zrtUtf32ViewTo8(zutf32view source, zutfpolicy policy, size_t* size) {
  return convertNew<char>(source, policy, size);
}

uint16* zrtUtf32ViewTo16(zutf32view source, zutfpolicy policy, size_t* size) {
  return convertNew<uint16>(source, policy, size);
}

// The forms without a view read up to the first zero unit and are strict.
uint16* zrtUtf8To16(cstr source, size_t* size) {
  return zrtUtf8ViewTo16(zrtStrView(source), ZUTF_STRICT, size);
}

uint32* zrtUtf8To32(cstr source, size_t* size) {
  return zrtUtf8ViewTo32(zrtStrView(source), ZUTF_STRICT, size);
}

str zrtUtf16To8(const uint16* source, size_t* size) {
  return zrtUtf16ViewTo8(viewOf(source), ZUTF_STRICT, size);
}

uint32* zrtUtf16To32(const uint16* source, size_t* size) {
  return zrtUtf16ViewTo32(viewOf(source), ZUTF_STRICT, size);
}

str zrtUtf32To8(const uint32* source, size_t* size) {
  return zrtUtf32ViewTo8(viewOf(source), ZUTF_STRICT, size);
}

uint16* zrtUtf32To16(const uint32* source, size_t* size) {
  return zrtUtf32ViewTo16(viewOf(source), ZUTF_STRICT, size);
}

bytes zrtTranscode(zbytesview source, zencoding sourceName, zencoding targetName, zutfpolicy policy,
                   bool writeBom, size_t* size) {
  const Encoding *from = Encoding::find(sourceName), *to = Encoding::find(targetName);
  if (!requireViews(source)) return nullptr;
  if (!from || !to || !isPolicy(policy) || !isOptionalOutput(size, source)) {
    return fail(ZERR_ARGUMENT);
  }
  size_t ignored;
  // Gives the code below a place to write, so that it need not test for null.
  if (!size) size = &ignored;
  *size = 0;
  if (source.Size > kMaxSourceBytes) return failUnicodeOverflow("transcode");
  // The source is a view of bytes, so the error's offset counts bytes even for UTF-16 and UTF-32.
  Conversion conversion{*from, *to, policy, "transcode", 1};
  return reinterpret_cast<bytes>(conversion.runNew(asText(source), writeBom ? to->mark : "", size));
}
