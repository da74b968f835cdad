// A DirectoryString in the form in which it is compared (RFC 4518): decoded, case folded, in
// normalisation form KC, and with single spaces between its words.
#pragma once

#include "zrt/core/vector.h"
#include "zrt/x509/effort.h"

namespace zrt::x509 {

inline constexpr DerCall kCompareNames{"x509-name-compare"};

bool isDirectoryString(zasn1tag tag);

class PreparedString {
 public:
  explicit PreparedString(Effort& effort) : effort_(effort) {}
  PreparedString(const PreparedString&) = delete;

  // Once, with a DirectoryString. X509_DONE, without an error, if it breaks the rules of its type.
  [[nodiscard]] zx509result prepare(const Der& value);
  // Makes an error of that.
  X509Failed raise() const { return kCompareNames.fail(mistakeKind_, X509_ERROR_NAME, mistake_); }

  bool operator==(const PreparedString& other) const {
    return std::equal(units_, units_ + size_, other.units_, other.units_ + other.size_,
                      [](Unit left, Unit right) { return left.scalar == right.scalar; });
  }

 private:
  struct Unit {
    uint32 scalar : 24;
    uint32 combiningClass : 8;
  };

  bool read(const Der& value);
  bool reject(cstr mistake, zerrkind kind = ZERR_PROTOCOL);
  bool addUtf8(std::string_view text);
  bool addNarrow(std::string_view text, bool printable);
  bool addWide(zbytesview text, size_t width);
  bool add(uint32 scalar);
  bool addExpanded(uint32 scalar);
  bool insertInOrder(uint32 scalar);
  bool push(Unit unit);
  bool grow();
  void compose();
  bool checkPermitted();
  void squeezeSpaces();

  Effort& effort_;
  cstr mistake_ = nullptr;
  zerrkind mistakeKind_ = ZERR_PROTOCOL;
  bool ascii_ = true;  // Then there is nothing to look up, which is nearly always so.
  Unit small_[128];
  Vector<Unit> large_;
  Unit* units_ = small_;
  size_t size_ = 0;
  size_t capacity_ = std::size(small_);
};

}  // namespace zrt::x509
