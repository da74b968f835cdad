// The EncryptedExtensions message (RFC 8446, 4.3.1).
#include "zrt/tls/message/messages.h"

namespace zrt::tls {
namespace {

constexpr Syntax kParse{{kErrors, "parse-encrypted-extensions"}, ZTLS_ERROR_EXTENSION};
constexpr cstr kInvalidCall = "TLS EncryptedExtensions input or output is invalid";
constexpr cstr kNotEmpty = "TLS acknowledgement extension must be empty";

// Takes exactly one byte between 1 and kHighest. With isChoice<4>, 04 passes while 00, 05 and an
// empty value fail. The size is tested first, so an empty view is never read.
template <uint8 kHighest>
bool isChoice(zbytesview data) {
  return data.Size == 1 && data.Data[0] >= 1 && data.Data[0] <= kHighest;
}
// The value is big-endian: 00 40 is 64 and passes, 00 3F is 63 and fails. A value of another size
// is refused before loadBig could read past it.
bool isRecordSize(zbytesview data) { return data.Size == 2 && loadBig<uint16>(data.Data) >= 64; }

// A type that is not listed passes unchecked, because checkExtensions skips what has no rule. A
// predicate that only returns false, such as isChoice, needs a message here, or its failure would
// go unreported.
constexpr ExtensionRule kRules[] = {
    {ZTLS_EXTENSION_SERVER_NAME, isEmpty, kNotEmpty},
    {ZTLS_EXTENSION_EARLY_DATA, isEmpty, kNotEmpty},
    {ZTLS_EXTENSION_MAX_FRAGMENT_LENGTH, isChoice<4>,
     "TLS maximum fragment length selection is invalid"},
    {ZTLS_EXTENSION_SUPPORTED_GROUPS, parses<zrtTlsGroups>},
    {ZTLS_EXTENSION_HEARTBEAT, isChoice<2>, "TLS heartbeat mode selection is invalid"},
    {ZTLS_EXTENSION_ALPN, parses<zrtTlsProtocolSelected>},
    {ZTLS_EXTENSION_RECORD_SIZE_LIMIT, isRecordSize, "TLS record size limit selection is invalid"},
};

// Size and encode come through here too, so a broken rule is reported under the parse call for
// them as well.
bool checkRules(zbytesview extensions) { return checkExtensions(kParse.call, extensions, kRules); }
bool isEncodable(zbytesview extensions) { return isValid(extensions) && extensions.Size <= kMax16; }

}  // namespace
}  // namespace zrt::tls

using namespace zrt;
using namespace zrt::tls;

bool zrtTlsEncryptedExtensionsParse(zbytesview body, zbytesview* output) {
  if (!kParse.checkCall(body, output, kInvalidCall)) return false;
  Parser in(kParse, body);
  in.requireMore(2, "TLS EncryptedExtensions length is truncated");
  zbytesview extensions = in.finalVector<2>("TLS EncryptedExtensions length is inconsistent");
  // The order matters: the rules see the vector only if every read succeeded, and publish is
  // reached only once the rules hold.
  return in.ok() && checkRules(extensions) && in.publish(extensions, output);
}

size_t zrtTlsEncryptedExtensionsSize(zbytesview extensions) {
  constexpr Syntax kSize{{kErrors, "size-encrypted-extensions"}, ZTLS_ERROR_EXTENSION, ZERR_VALUE};
  if (!isEncodable(extensions)) {
    return kSize.fail("TLS EncryptedExtensions vector is not encodable").as(0);
  }
  // Zero can stand for failure because a real size is at least 2: an empty vector still has its
  // length bytes.
  return checkRules(extensions) ? 2 + extensions.Size : 0;
}

bool zrtTlsEncryptedExtensionsEncode(zbytesview extensions, void* output, size_t capacity) {
  constexpr Encoder kEncoder{
      {kErrors, "write-encrypted-extensions"}, ZTLS_ERROR_EXTENSION, "TLS EncryptedExtensions"};
  if (!output || !isEncodable(extensions)) return kEncoder.call.refuse(kInvalidCall);
  size_t size = 2 + extensions.Size;
  if (!kEncoder.checkRoom(output, capacity, size) || !checkRules(extensions)) return false;
  writeAround(extensions, output, size, [&](ByteWriter& out) { out.putPrefixed<2>(extensions); });
  return true;
}
