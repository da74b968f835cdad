// A QR symbol as a PNG of one bit a pixel. Rows are compressed as they are drawn, so even the
// largest image never stands in memory whole.
#include <qrcodegen/qrcodegen.h>

#include "qrpng.h"
#include "zrt/compress/push.h"
#include "zrt/compress/raw.h"
#include "zrt/core/output.h"
#include "zrt/core/vector.h"

using namespace zrt;

namespace {

constexpr int kLargestFactor = 256;
constexpr uint8 kSignature[] = {0x89, 'P', 'N', 'G', '\r', '\n', 0x1A, '\n'};

// The first byte is the symbol's side, and 0 after a failed encode. The library would abort on it.
bool isSymbol(const uint8* qrcode) {
  int version = (qrcode[0] - 17) / 4;
  return qrcode[0] % 4 == 1 && version >= qrcodegen_VERSION_MIN && version <= qrcodegen_VERSION_MAX;
}

struct Picture {
  const uint8* qrcode;
  int scale;
  int border;

  int modules() const { return qrcodegen_getSize(qrcode) + 2 * border; }
  int side() const { return modules() * scale; }

  // The filter byte 0, then a bit for each pixel, 1 for white. Outside the symbol all is light.
  void drawRow(int moduleRow, std::span<uint8> row) const {
    std::ranges::fill(row, 0xFF);
    row[0] = 0;
    for (int x = 0; x < side(); x++) {
      if (qrcodegen_getModule(qrcode, x / scale - border, moduleRow - border)) {
        row[1 + x / 8] &= ~(0x80 >> x % 8);
      }
    }
  }

  bool compress(zdeflateoutputproc output, ptr data) const {
    zdeflateconfig config;
    zrtDeflateConfigInit(&config);
    config.Format = ZDEFLATE_ZLIB;
    Handle<zdeflate, zrtDeflateDestroy> encoder(zrtDeflateCreate(&config));
    Vector<uint8> row;
    if (!encoder || !row.resize(1 + (side() + 7) / 8)) return false;
    for (int y = 0; y < side(); y++) {
      if (y % scale == 0) drawRow(y / scale, row);
      zdeflateflush flush = y + 1 < side() ? ZDEFLATE_FLUSH_NONE : ZDEFLATE_FLUSH_FINISH;
      if (!zrtDeflateWrite(encoder.get(), bytesView(row), flush, output, data)) return false;
    }
    return true;
  }
};

void putChunk(ByteWriter& file, std::string_view type, ByteSpan data) {
  file.u32(data.size());
  file.put(type);
  file.put(data);
  file.u32(compress::extendCrc(compress::extendCrc(0, asSpan(bytesView(type))), data));
}

void putFile(ByteWriter& file, uint32 side, ByteSpan pixels) {
  // Width, height, the depth 1, and zeros for grey, deflate, plain filters and no interlacing.
  uint8 header[13] = {0, 0, 0, 0, 0, 0, 0, 0, 1};
  storeBig(header, side);
  storeBig(header + 4, side);
  file.put(kSignature);
  putChunk(file, "IHDR", header);
  putChunk(file, "IDAT", pixels);
  putChunk(file, "IEND", {});
}

}  // namespace

uint8_t* qrcodegen_png(const uint8_t* qrcode, int scale, int border, size_t* size) {
  if (!qrcode || !size || !isSymbol(qrcode) || scale < 1 || scale > kLargestFactor || border < 0 ||
      border > kLargestFactor) {
    return nullptr;
  }
  Picture picture{qrcode, scale, border};
  size_t pixelsSize;
  Owned<uint8> pixels(compress::collect(
      &pixelsSize, [&](auto output, ptr data) { return picture.compress(output, data); }));
  if (!pixels) return nullptr;
  return reinterpret_cast<uint8*>(deliverEmitted(NewBlock(size), [&](ByteWriter& file) {
    putFile(file, picture.side(), {pixels.get(), pixelsSize});
    return true;
  }));
}
