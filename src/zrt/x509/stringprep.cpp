#include "zrt/x509/stringprep.h"

#include "zrt/core/ascii.h"
#include "zrt/core/bytes.h"
#include "zrt/text/unicode.h"
#include "zrt/x509/stringprep_tables.h"

namespace zrt::x509 {
namespace {

constexpr size_t kLookupEffort = 16;  // For all the tables that one scalar is sought in.

// A Hangul syllable is a leading consonant, a vowel and perhaps a trailing consonant (from 1).
constexpr uint32 kSyllableBase = 0xAC00, kLeadBase = 0x1100, kVowelBase = 0x1161,
                 kTailBase = 0x11A7;
constexpr uint32 kLeads = 19, kVowels = 21, kTails = 28, kSyllables = kLeads * kVowels * kTails;

template <class Row>
const Row* rowOf(std::span<const Row> table, uint32 scalar) {
  auto row = std::ranges::lower_bound(table, scalar, {}, &Row::scalar);
  return row != table.end() && row->scalar == scalar ? &*row : nullptr;
}

bool isIn(std::span<const ScalarRange> table, uint32 scalar) {
  auto range = std::ranges::lower_bound(table, scalar, {}, &ScalarRange::last);
  return range != table.end() && range->first <= scalar;
}

// 0 if the two don't compose.
uint32 compositeOf(uint32 first, uint32 second) {
  uint32 lead = first - kLeadBase, vowel = second - kVowelBase;
  if (lead < kLeads && vowel < kVowels) return kSyllableBase + (lead * kVowels + vowel) * kTails;
  uint32 syllable = first - kSyllableBase, tail = second - kTailBase;
  if (syllable < kSyllables && syllable % kTails == 0 && tail > 0 && tail < kTails) {
    return first + tail;
  }
  auto pairOf = [](const Composition& row) { return std::pair(row.first, row.second); };
  auto row = std::ranges::lower_bound(kCompositions, std::pair(first, second), {}, pairOf);
  return row != kCompositions.end() && pairOf(*row) == std::pair(first, second) ? row->composite
                                                                                : 0;
}

bool isPrintable(char c) {
  return ascii::isAlnum(c) || c == ' ' || std::string_view("'()+,-./:=?").find(c) != ZRT_NPOS;
}

}  // namespace

bool isDirectoryString(zasn1tag tag) {
  return sameTag(tag, universal(tag.Number)) &&
         (tag.Number == ZASN1_UTF8_STRING || tag.Number == ZASN1_PRINTABLE_STRING ||
          tag.Number == ZASN1_TELETEX_STRING || tag.Number == ZASN1_UNIVERSAL_STRING ||
          tag.Number == ZASN1_BMP_STRING);
}

zx509result PreparedString::prepare(const Der& value) {
  if (read(value)) return X509_VALUE;
  return mistake_ ? X509_DONE : X509_ERROR;
}

bool PreparedString::reject(cstr mistake, zerrkind kind) {
  mistake_ = mistake;
  mistakeKind_ = kind;
  return false;
}

bool PreparedString::read(const Der& value) {
  if (value.empty()) return reject("DirectoryString must not be empty");
  uint32 type = value.Tag.Number;
  bool added = type == ZASN1_UTF8_STRING  ? addUtf8(asText(value.Value))
               : type == ZASN1_BMP_STRING ? addWide(value.Value, 2)
               : type == ZASN1_UNIVERSAL_STRING
                   ? addWide(value.Value, 4)
                   : addNarrow(asText(value.Value), type == ZASN1_PRINTABLE_STRING);
  if (!added) return false;
  if (!ascii_) {
    if (!effort_.spend(size_ * kLookupEffort)) return false;
    compose();
    if (!checkPermitted()) return false;
  }
  squeezeSpaces();
  return true;
}

bool PreparedString::addUtf8(std::string_view rest) {
  while (!rest.empty()) {
    text::Decoded decoded = text::decodeScalar(rest);
    if (decoded.status != ZUTF_OK) return reject("DirectoryString contains invalid UTF-8");
    if (!add(decoded.scalar)) return false;
    rest.remove_prefix(decoded.length);
  }
  return true;
}

// PrintableString or TeletexString.
bool PreparedString::addNarrow(std::string_view text, bool printable) {
  for (char c : text) {
    if (printable && !isPrintable(c)) {
      return reject("DirectoryString contains an invalid PrintableString character");
    }
    if (uint8(c) >= 0x80) {
      return reject("non-ASCII TeletexString mapping is implementation-defined", ZERR_UNSUPPORTED);
    }
    if (!add(c)) return false;
  }
  return true;
}

// BMPString or UniversalString.
bool PreparedString::addWide(zbytesview content, size_t width) {
  bool bmp = width == 2;
  if (content.Size % width != 0) {
    return reject(bmp ? "BMPString has an incomplete code unit"
                      : "UniversalString has an incomplete code unit");
  }
  for (ByteReader reader(content); !reader.empty();) {
    uint32 scalar = bmp ? reader.u16() : reader.u32();
    if (!text::isScalar(scalar)) {
      return reject(bmp ? "BMPString contains a surrogate"
                        : "UniversalString contains an invalid Unicode scalar");
    }
    if (!add(scalar)) return false;
  }
  return true;
}

inline bool PreparedString::add(uint32 scalar) {
  if (scalar < ' ' || scalar > '~') return addExpanded(scalar);
  return push({uint8(ascii::toLower(scalar)), 0});
}

bool PreparedString::addExpanded(uint32 scalar) {
  ascii_ = false;
  if (!effort_.spend(kLookupEffort)) return false;
  if (uint32 syllable = scalar - kSyllableBase; syllable < kSyllables) {
    return push({kLeadBase + syllable / kTails / kVowels, 0}) &&
           push({kVowelBase + syllable / kTails % kVowels, 0}) &&
           (syllable % kTails == 0 || push({kTailBase + syllable % kTails, 0}));
  }
  const Expansion* row = rowOf(kExpansions, scalar);
  if (!row) return insertInOrder(scalar);
  return std::ranges::all_of(kExpansionPool.subspan(row->start, row->length),
                             [&](uint32 part) { return insertInOrder(part); });
}

// Neighbouring marks stand in the order of their classes.
bool PreparedString::insertInOrder(uint32 scalar) {
  const CombiningClass* row = rowOf(kCombiningClasses, scalar);
  if (!push({scalar, row ? row->value : 0u})) return false;
  size_t at = size_ - 1;
  for (; row && at > 0 && units_[at - 1].combiningClass > row->value; at--) {
    std::swap(units_[at - 1], units_[at]);
  }
  return effort_.spend(kLookupEffort / 4 + size_ - at);
}

inline bool PreparedString::push(Unit unit) {
  if (size_ == capacity_ && !grow()) return false;
  units_[size_++] = unit;
  return true;
}

bool PreparedString::grow() {
  if (!large_.resize(2 * capacity_)) {
    return kCompareNames.wrapAs(ZERR_MEMORY, X509_ERROR_NAME,
                                "X.509 Name preparation allocation failed");
  }
  if (units_ == small_) std::ranges::copy(small_, large_.data());
  units_ = large_.data();
  capacity_ = large_.size();
  return true;
}

// A scalar joins the last one of class 0, unless a mark of its own class or above lies between.
void PreparedString::compose() {
  Unit* starter = nullptr;
  Unit* end = units_;
  for (Unit unit : std::span(units_, size_)) {
    bool reaches = starter && (end - 1 == starter || end[-1].combiningClass < unit.combiningClass);
    if (uint32 composite = reaches ? compositeOf(starter->scalar, unit.scalar) : 0) {
      starter->scalar = composite;
      continue;
    }
    if (unit.combiningClass == 0) starter = end;
    *end++ = unit;
  }
  size_ = end - units_;
}

bool PreparedString::checkPermitted() {
  return std::none_of(units_, units_ + size_,
                      [](Unit unit) { return isIn(kProhibited, unit.scalar); }) ||
         reject("DirectoryString contains a prohibited Unicode code point");
}

// A space that carries a combining mark is a character like any other.
void PreparedString::squeezeSpaces() {
  size_t kept = 0;
  bool gap = false;
  for (size_t i = 0; i < size_; i++) {
    Unit unit = units_[i];
    if (unit.scalar == ' ' &&
        (ascii_ || i + 1 == size_ || !isIn(kCombiningMarks, units_[i + 1].scalar))) {
      gap = kept > 0;
      continue;
    }
    if (std::exchange(gap, false)) units_[kept++] = {' ', 0};
    units_[kept++] = unit;
  }
  size_ = kept;
}

}  // namespace zrt::x509
