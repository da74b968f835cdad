// Between data of any size and algorithms that work on whole blocks.
#pragma once

#include "zrt/core/bytes.h"
#include "zrt/crypto/checks.h"
#include "zrt/crypto/secret.h"

namespace zrt::crypto {

// Adds data to a record whose Buffer holds the first BufferSize bytes of a block.
template <class Record>
void absorb(Record& state, Region input, void (*compress)(Record&, cbytes blocks, size_t count)) {
  constexpr size_t kBlock = sizeof state.Buffer;
  cbytes data = input.begin();
  size_t size = input.size;
  if (state.BufferSize != 0) {
    size_t taken = std::min(size, kBlock - state.BufferSize);
    std::copy_n(data, taken, state.Buffer + state.BufferSize);
    state.BufferSize += taken;
    if (state.BufferSize < kBlock) return;
    compress(state, state.Buffer, 1);
    data += taken;
    size -= taken;
  }
  if (size >= kBlock) compress(state, data, size / kBlock);
  state.BufferSize = size % kBlock;
  std::copy_n(data + size - state.BufferSize, state.BufferSize, state.Buffer);
}

// Calls `take(blocks, count)` for the pieces, each filled up with zeros to blocks of 16 bytes.
void forPaddedBlocks(std::initializer_list<Region> pieces, auto take) {
  for (Region piece : pieces) {
    const size_t rest = piece.size % 16;
    if (piece.size >= 16) take(piece.begin(), piece.size / 16);
    if (rest == 0) continue;
    SecretBytes<16> last{};
    std::memcpy(last.data(), piece.begin() + piece.size - rest, rest);
    take(last.data(), 1);
  }
}

// Sixteen bytes in one register of the kind that every x86-64 has.
using Block [[gnu::vector_size(16)]] = long long;
// The order for a byte shuffle that turns a block around.
constexpr Block kReverseBytes = {0x08090a0b0c0d0e0f, 0x0001020304050607};

// `output` may be `input`.
inline void xorBytes(cbytes input, cbytes stream, bytes output, size_t size) {
  size_t at = 0;
  for (; size - at >= sizeof(Block); at += sizeof(Block)) {
    storeLittle(output + at, loadLittle<Block>(input + at) ^ loadLittle<Block>(stream + at));
  }
  for (; at < size; at++) output[at] = input[at] ^ stream[at];
}

// XORs the input with a key stream, of which `next(buffer)` makes `BatchSize` bytes at a time.
template <size_t BatchSize>
void applyStream(Region input, void* output, auto next) {
  SecretBytes<BatchSize> stream;
  for (size_t done = 0; done < input.size; done += BatchSize) {
    next(stream.data());
    xorBytes(input.begin() + done, stream.data(), static_cast<bytes>(output) + done,
             std::min(BatchSize, input.size - done));
  }
  wipeSpills();
}

}  // namespace zrt::crypto
