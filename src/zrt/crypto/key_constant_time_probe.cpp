// RSA and the curves under valgrind. A KeyPair function adds only random bytes to these.
#include "zrt/crypto/constant_time_testing.h"
#include "zrt/crypto/private_operations_testing.h"

using namespace zrt::test;

int main() {
  return probeConstantTime([] {
    keys::forEachPrivateOperation(markSecret, [](cstr, auto operation) { require(operation()); });
  });
}
