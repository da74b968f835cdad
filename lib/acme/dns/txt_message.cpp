#include "acme/dns/txt_message.h"

namespace zrt::acme {
namespace {

constexpr uint16 kIsResponse = 0x8000, kTruncated = 0x0200, kRecursionDesired = 0x0100,
                 kResponseCode = 0x000F;
constexpr uint16 kTypeTxt = 16, kTypeOptions = 41, kClassInternet = 1;
constexpr size_t kMaxLabelSize = 63, kMaxLabels = 128;
constexpr uint8 kPointer = 0xC0;

// A pointer ends the name where it stands, and so is never followed.
void skipName(ByteReader& in) {
  for (size_t labels = 0; labels <= kMaxLabels; labels++) {
    uint8 size = in.u8();
    if (size >= kPointer) in.u8();
    if (size >= kPointer || size == 0) return;
    if (size > kMaxLabelSize) break;
    in.take(size);
  }
  in.spoil();
}

bool joinPieces(ByteReader data, TxtValue& value) {
  ByteWriter out(value, sizeof value);
  while (!data.empty()) {
    ByteSpan piece = data.takePrefixed<1>();
    if (piece.empty()) return false;
    out.put(piece);
  }
  out.u8(0);
  return out.ok();
}

}  // namespace

bool writeTxtQuery(ByteWriter& out, uint16 id, std::string_view name, uint16 size) {
  // One question, and at most one record, in the last section.
  uint16 extras = size != 0;
  for (uint16 word : std::initializer_list<uint16>{id, kRecursionDesired, 1, 0, 0, extras})
    out.u16(word);
  do {
    std::string_view label = name.substr(0, name.find('.'));
    if (label.empty() || label.size() > kMaxLabelSize) return false;
    out.putPrefixed<1>(label);
    name.remove_prefix(std::min(label.size() + 1, name.size()));
  } while (!name.empty());
  out.u8(0);
  out.u16(kTypeTxt);
  out.u16(kClassInternet);
  if (size) {
    out.u8(0);  // The name of the root.
    out.u16(kTypeOptions);
    out.u16(size);
    out.u32(0);
    out.u16(0);  // No options.
  }
  return out.ok();
}

bool isTruncated(ByteSpan message) { return loadBig<uint16>(&message[2]) & kTruncated; }

bool readTxtAnswer(ByteSpan message, std::span<TxtValue> values, size_t& count) {
  count = 0;
  ByteReader in(message);
  in.u16();  // The id.
  uint16 flags = in.u16(), questions = in.u16(), answers = in.u16();
  in.u32();  // The sizes of the sections that aren't read.
  if (!in.ok() || !(flags & kIsResponse)) return false;
  if (flags & kResponseCode) return true;

  for (; questions && in.ok(); questions--) {
    skipName(in);
    in.u32();  // Type and class.
  }
  for (; answers && in.ok(); answers--) {
    skipName(in);
    uint16 type = in.u16(), network = in.u16();
    in.u32();  // The time to live.
    ByteReader data = in.prefixed<2>();
    bool wanted = type == kTypeTxt && network == kClassInternet && count < values.size();
    if (wanted && !joinPieces(data, values[count++])) return false;
  }
  return in.ok();
}

}  // namespace zrt::acme
