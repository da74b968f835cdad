// A bound on the work of one exported call.
//
// A peer chooses the certificates, and with them every factor of the work: paths times certificates
// times names times constraints times their lengths. Limits on each factor would have to be too low
// for real chains before their product was harmless. So whatever is repeated first pays here, in
// units of at most ten nanoseconds: about a byte parsed. A real chain spends about 1%.
#pragma once

#include "zrt/x509/der_call.h"

namespace zrt::x509 {

class Effort {
 public:
  Effort(const DerCall& op, zx509error code) : op_(op), code_(code) {}

  bool exhausted() const { return left_ == 0; }

  [[nodiscard]] bool spend(size_t units) {
    left_ -= std::min(left_, units);
    return !exhausted() || op_.fail(ZERR_RANGE, code_, "X.509 input takes too much work to check");
  }

 private:
  DerCall op_;
  zx509error code_;
  size_t left_ = size_t{1} << 25;
};

}  // namespace zrt::x509
