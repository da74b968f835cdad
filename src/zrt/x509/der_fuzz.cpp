// Valid DER, taken apart and written again, must give the same bytes, and so must its numbers and
// identifiers through their own forms. The parsers of private keys get every input too.
#include "zrt/x509/fuzz_testing.h"
#include "zrt/x509/private_key.h"

namespace zrt::test {
namespace {

using namespace zrt::x509;

struct Buffer : zbuffer {
  Buffer() : zbuffer{} {}
  ~Buffer() { zrtBufferUnit(this); }
};

void rewrite(zdercursor cursor, Buffer& out) {
  for (zdervalue value; checked(zrtDerRead, &cursor, &value) == ZDER_VALUE;) {
    Buffer inner;
    zdercursor children;
    if (int64 number; zrtDerInt64(&value, &number)) {
      require(zrtDerAppendInt64(&out, number));
    } else if (sameTag(value.Tag, kOid) && zrtDerOidDecode(value.Value, &inner)) {
      require(zrtDerAppendOid(&out, strView(asText(zrtBufferView(&inner)))));
    } else {
      if (zrtDerEnter(&value, &children)) rewrite(children, inner);
      auto [tagClass, tagNumber, isConstructed] = value.Tag;
      require(zrtDerAppend(&out, tagClass, tagNumber, isConstructed,
                           isConstructed ? zrtBufferView(&inner) : value.Value));
    }
  }
}

void parseKeys(zbytesview input) {
  constexpr Call kCall{{"fuzz"}, 1, "parse-key"};
  RsaPrivateKey rsa;
  EcPrivateKey ec;
  zbytesview seed;
  checked([&] { return parseRsaPrivateKey(input, kCall, rsa); });
  checked([&] { return parseEcPrivateKey(input, kP256, kCall, ec); });
  if (checked([&] { return parseEd25519Seed(input, kCall, seed); })) {
    require(seed.Size == ZRT_ED25519_SEED_SIZE);
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(cbytes data, size_t size) {
  parseKeys({data, size});
  if (!checked(zrtDerValidate, data, size)) return 0;
  Buffer copy;
  rewrite({data, size, 0}, copy);
  require(sameBytes(zrtBufferView(&copy), {data, size}));
  return 0;
}

}  // namespace zrt::test
