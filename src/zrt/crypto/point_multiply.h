// Multiplication of a curve point by a secret scalar, four bits at a time.
//
// A Point is made of limbs alone and has identity(), generator(), twice() and +. Its formulas hold
// for all operands, the identity and equal ones included, so that every scalar takes the same
// steps and none is special.
#pragma once

#include "zrt/crypto/field.h"

namespace zrt::crypto {

// 0 P to 15 P.
template <class Point>
class PointMultiples {
 public:
  void fill(const Point& point) {
    points_[0] = Point::identity();
    points_[1] = point;
    for (size_t i = 2; i < 16; i++) {
      points_[i] = i % 2 ? points_[i - 1] + point : points_[i / 2].twice();
    }
  }

  Point operator[](limbs::Limb digit) const {
    using limbs::Limb;
    Point point;
    limbs::lookUp(reinterpret_cast<Limb*>(&point), reinterpret_cast<const Limb*>(points_), 16,
                  digit, sizeof(Point) / sizeof(Limb));
    return point;
  }

 private:
  Point points_[16];
};

template <class Point>
Point timesSixteen(Point point) {
  for (int i = 0; i < 4; i++) point = point.twice();
  return point;
}

template <class Point, size_t N>
Point multiplyPoint(const Point& point, const Integer<N>& scalar) {
  PointMultiples<Point> multiples;
  multiples.fill(point);
  size_t position = scalar.kBits - 4;
  Point sum = multiples[scalar.bitsAt(position, 4)];
  while (position > 0) sum = timesSixteen(sum) + multiples[scalar.bitsAt(position -= 4, 4)];
  return sum;
}

// The multiples of 2^(16 i) G for each 16 bits of a scalar, which spare all but twelve doublings.
// A table has 24 to 54 KiB and costs about two multiplications, so it is built on first use.
template <class Point, size_t N>
struct GeneratorTable {
  GeneratorTable() {
    Point point = Point::generator();
    for (auto& row : rows) {
      row.fill(point);
      for (int i = 0; i < 4; i++) point = timesSixteen(point);
    }
  }

  PointMultiples<Point> rows[Integer<N>::kBits / 16];
};

template <class Point, size_t N>
Point multiplyGenerator(const Integer<N>& scalar) {
  static const GeneratorTable<Point, N> table;
  Point sum = Point::identity();
  for (size_t offset : {12, 8, 4, 0}) {
    for (size_t i = 0; i < std::size(table.rows); i++) {
      sum = sum + table.rows[i][scalar.bitsAt(16 * i + offset, 4)];
    }
    if (offset > 0) sum = timesSixteen(sum);
  }
  return sum;
}

}  // namespace zrt::crypto
