// The object identifiers that the runtime knows, encoded at compile time.
#pragma once

#include <bit>
#include <initializer_list>

#include "zrt/x509/der.h"

namespace zrt::x509 {

inline constexpr size_t kMaxBase128Size = 10;

// The form of arcs and of high tag numbers. Returns the end of what it wrote.
constexpr uint8* putBase128(uint8* out, uint64 number) {
  for (int shift = (std::bit_width(number | 1) - 1) / 7 * 7; shift > 0; shift -= 7) {
    *out++ = number >> shift | 0x80;
  }
  *out++ = number & 0x7F;
  return out;
}

class Oid {
 public:
  constexpr Oid(std::initializer_list<uint32> arcs) {
    const uint32* arc = arcs.begin();
    uint8* end = putBase128(content_, 40 * arc[0] + arc[1]);
    for (arc += 2; arc != arcs.end(); arc++) end = putBase128(end, *arc);
    size_ = end - content_;
  }

  constexpr operator zbytesview() const { return {content_, size_}; }
  bool operator==(zbytesview content) const { return sameBytes(*this, content); }

 private:
  uint8 content_[15] = {};
  uint8 size_ = 0;
};

// The row of a table whose member `oid` is the one given, or null.
template <class Row, size_t N>
const Row* rowWithOid(const Row (&table)[N], zbytesview oid) {
  for (const Row& row : table) {
    if (row.oid == oid) return &row;
  }
  return nullptr;
}

namespace oid {

// Keys and curves.
inline constexpr Oid kRsa{1, 2, 840, 113549, 1, 1, 1};
inline constexpr Oid kRsaPss{1, 2, 840, 113549, 1, 1, 10};
inline constexpr Oid kEcPublicKey{1, 2, 840, 10045, 2, 1};
inline constexpr Oid kP256{1, 2, 840, 10045, 3, 1, 7};
inline constexpr Oid kP384{1, 3, 132, 0, 34};
inline constexpr Oid kP521{1, 3, 132, 0, 35};
inline constexpr Oid kX25519{1, 3, 101, 110};
inline constexpr Oid kX448{1, 3, 101, 111};
inline constexpr Oid kEd25519{1, 3, 101, 112};
inline constexpr Oid kEd448{1, 3, 101, 113};

// Attributes of names.
inline constexpr Oid kDomainComponent{0, 9, 2342, 19200300, 100, 1, 25};
inline constexpr Oid kEmailAddress{1, 2, 840, 113549, 1, 9, 1};

// Extensions.
inline constexpr Oid kSubjectKeyId{2, 5, 29, 14};
inline constexpr Oid kKeyUsage{2, 5, 29, 15};
inline constexpr Oid kSubjectAltName{2, 5, 29, 17};
inline constexpr Oid kIssuerAltName{2, 5, 29, 18};
inline constexpr Oid kBasicConstraints{2, 5, 29, 19};
inline constexpr Oid kCrlNumber{2, 5, 29, 20};
inline constexpr Oid kReasonCode{2, 5, 29, 21};
inline constexpr Oid kInvalidityDate{2, 5, 29, 24};
inline constexpr Oid kDeltaCrlIndicator{2, 5, 29, 27};
inline constexpr Oid kIssuingPoint{2, 5, 29, 28};
inline constexpr Oid kCertificateIssuer{2, 5, 29, 29};
inline constexpr Oid kNameConstraints{2, 5, 29, 30};
inline constexpr Oid kDistributionPoints{2, 5, 29, 31};
inline constexpr Oid kAuthorityKeyId{2, 5, 29, 35};
inline constexpr Oid kExtendedKeyUsage{2, 5, 29, 37};
inline constexpr Oid kFreshestCrl{2, 5, 29, 46};

// Purposes of keys.
inline constexpr Oid kAnyPurpose{2, 5, 29, 37, 0};
inline constexpr Oid kServerAuth{1, 3, 6, 1, 5, 5, 7, 3, 1};
inline constexpr Oid kClientAuth{1, 3, 6, 1, 5, 5, 7, 3, 2};

}  // namespace oid
}  // namespace zrt::x509
