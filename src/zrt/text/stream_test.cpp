/*
 * Exercises buffers, readers, writers and line readers through their public functions. Random
 * buffer operations are mirrored on a std::string and compared after each round. Callbacks defined
 * here cut input into short reads or return chosen counts and failures. The Handle aliases destroy
 * in reverse order of declaration, so whatever a reader borrows is declared before it. Several
 * checks look at the current error as well as the result, so the order of calls within a test
 * matters.
 */
#include <random>

#include "zrt/io.h"
#include "zrt/text/text_testing.h"

namespace zrt::test {
namespace {

using Reader = Handle<zreader, zrtReaderDestroy>;
using Writer = Handle<zwriter, zrtWriterDestroy>;
using Buffer = Handle<zbuffer, zrtBufferDestroy>;

std::string_view contents(const zbuffer* buffer) { return asText(zrtBufferView(buffer)); }

TEST(Buffer, FollowsAModelWithItsOwnBytesAsTheSource) {
  // The fixed seed gives the same sequence on each run, so a failing round can be repeated.
  std::mt19937 random(1);
  Buffer buffer(zrtBufferCreate());
  std::string model;
  for (size_t round = rounds(5'000, 1'000'000); round > 0; round--) {
    // The + 1 lets both places be the very end, and avoids a modulo by 0 while the model is empty.
    size_t from = random() % (model.size() + 1), at = random() % (model.size() + 1);
    bool own = random() % 2;
    std::string text = own ? model.substr(from, random() % 40) : std::to_string(random());
    // About half the time the source lies inside the buffer being changed, and must be read
    // correctly even if the buffer moves or shifts its bytes. `text` holds the same bytes
    // independently, and substr() has cut it to what exists.
    zbytesview source = own ? zbytesview{buffer->Data + from, text.size()} : B(text);
    switch (random() % 5) {
      case 0:
        ASSERT_TRUE(zrtBufferInsert(buffer.get(), at, source));
        model.insert(at, text);
        break;
      case 1:
        // May land up to 7 bytes past the end. The model's resize() fills the gap with zeros: size
        // 3, at 5 and two bytes give size 7, with bytes 3 and 4 zero.
        at += random() % 8;
        ASSERT_TRUE(zrtBufferWrite(buffer.get(), at, source));
        // An empty write past the end must not lengthen the buffer.
        if (text.empty()) break;
        model.resize(std::max(model.size(), at + text.size()));
        model.replace(at, text.size(), text);
        break;
      case 2:
        ASSERT_TRUE(zrtBufferAssign(buffer.get(), source));
        model = text;
        break;
      case 3:
        ASSERT_TRUE(zrtBufferAppend(buffer.get(), source));
        model += text;
        break;
      default:
        ASSERT_TRUE(zrtBufferTrim(buffer.get()));
        ASSERT_EQ(buffer->Capacity, model.size());
    }
    ASSERT_EQ(contents(buffer.get()), model);
  }
}

TEST(Buffer, RefusalsChangeNothing) {
  Buffer owner(zrtBufferFromHex(V("616263"), 0));
  zbuffer* buffer = owner.get();
  bytes own = buffer->Data, odd = own + 17;
  EXPECT_EQ(buffer->Capacity, 8u);
  // Only bytes 0 to 2 are in use, though the capacity is 8. This source runs on into byte 3 and
  // the next one is byte 4, so both touch unused space and are refused.
  EXPECT_FAILS(zrtBufferAppend(buffer, {own + 2, 2}), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtBufferAssign(buffer, {own + 4, 1}), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtBufferWrite(buffer, SIZE_MAX, B("x")), ZERR_RANGE, "memory size overflow");
  EXPECT_FAILS(zrtBufferRemove(buffer, 2, 2), ZERR_RANGE);
  EXPECT_FAILS(zrtBufferAdd(buffer, 0), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtBufferSetTake(buffer, &own, 1, 8), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtBufferSetTake(buffer, &odd, 1, 8), ZERR_ARGUMENT);
  // The size would be written into the very record that is being emptied.
  EXPECT_FAILS(zrtBufferTake(buffer, &buffer->Size, nullptr), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtBufferReserve(nullptr, 1), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtBufferFromBase64(V("Zg"), nullptr), ZERR_PROTOCOL);
  zbuffer broken{own, 0, 0};
  EXPECT_FAILS(zrtBufferAppendByte(&broken, 1), ZERR_STATE);

  size_t size, capacity;
  // The block goes out of one buffer and into another, and "abc" at the end shows that no refusal
  // changed the contents. `buffer` must not be used after the reset, which destroys its record.
  bytes block = zrtBufferTake(buffer, &size, &capacity);
  owner.reset(zrtBufferCreateTake(&block, size, capacity));
  EXPECT_EQ(block, nullptr);
  EXPECT_EQ(contents(owner.get()), "abc");
}

// A reader that hands out its text in pieces of at most `step` bytes.
struct Trickle {
  Reader reader() {
    // A lambda without captures converts to a plain function pointer, so its state comes in
    // through context. That is `this`, so the Trickle must stay in place while its reader is in
    // use.
    zreaderops ops{[](ptr context, ptr out, size_t request, size_t* count) {
      auto& self = *static_cast<Trickle*>(context);
      self.calls++;
      *count = self.text.copy(static_cast<char*>(out), std::min(request, self.step));
      // Once the text is used up, copy() yields 0, which zrtReaderRead() takes for the end.
      self.text.remove_prefix(*count);
      return true;
    }};
    return Reader(zrtReaderCreate(&ops, this));
  }

  std::string_view text;
  size_t step = 2;
  int calls = 0;
};

TEST(Reader, ShortReadsAndTheEnd) {
  Trickle source{"abcde"};
  Reader reader = source.reader();
  char out[8];
  size_t count;
  // Needs two calls of the callback, for "ab" and then "c".
  EXPECT_TRUE(zrtReaderReadFull(reader.get(), out, 3, &count) && count == 3);
  EXPECT_FAILS(zrtReaderReadFull(reader.get(), out, 3, &count), ZERR_IO,
               "reader reached EOF before filling the output");
  EXPECT_EQ(std::string_view(out, count), "de");
  // The end is known by now, so the next read must succeed with 0 without calling the callback.
  int calls = source.calls;
  EXPECT_TRUE(zrtReaderRead(reader.get(), out, 1, &count) && count == 0);
  EXPECT_TRUE(zrtReaderEOF(reader.get()) && source.calls == calls);
  EXPECT_FAILS(zrtReaderSeek(reader.get(), 0, ZSEEK_START, nullptr), ZERR_UNSUPPORTED,
               "reader does not support seeking");
  // One variable as both buffer and count is refused, since the two results would overwrite each
  // other.
  EXPECT_FAILS(zrtReaderRead(reader.get(), &count, sizeof count, &count), ZERR_ARGUMENT);
}

TEST(Reader, Limits) {
  // Long enough for more than one request of 65536 bytes in zrtReaderReadAll() and for several
  // chunks in a copy.
  std::string text(100'000, 'x');
  Reader reader(zrtReaderFromMemory(B(text)));
  Writer sink(zrtWriterDiscard());
  // Each step leaves the reader somewhere else, often at its end, so the next begins with a
  // rewind.
  auto rewound = [&] {
    EXPECT_TRUE(zrtReaderSeek(reader.get(), 0, ZSEEK_START, nullptr));
    return reader.get();
  };
  failEachAllocation([&] {
    Buffer all(zrtReaderReadAll(rewound(), text.size()));
    return all && contents(all.get()) == text;
  });
  EXPECT_FAILS(zrtReaderReadAll(rewound(), text.size() - 1), ZERR_RANGE);

  uint64 copied;
  EXPECT_TRUE(zrtReaderCopyLimit(rewound(), sink.get(), text.size(), &copied));
  EXPECT_FAILS(zrtReaderCopyLimit(rewound(), sink.get(), 7, &copied), ZERR_RANGE);
  EXPECT_EQ(copied, 7u);
  EXPECT_FAILS(zrtReaderCopyN(rewound(), sink.get(), text.size() + 1, &copied), ZERR_IO);
  EXPECT_EQ(copied, text.size());
  // The three copies wrote 100,000, 7 and 100,000 bytes. The byte that the second read to find out
  // that the input goes on never reached the sink.
  EXPECT_TRUE(zrtWriterSize(sink.get(), &copied) && copied == 2 * text.size() + 7);

  char small[5];
  Writer full(zrtWriterFromMemory(small, sizeof small));
  EXPECT_FAILS(zrtReaderCopy(rewound(), full.get(), &copied), ZERR_RANGE);
  EXPECT_EQ(copied, 5u);
}

TEST(Writer, EveryFailureCarriesItsOwnError) {
  size_t reported = 0;
  zwriterops ops{.Write =
                     [](ptr context, const void*, size_t, size_t* count) {
                       // Raised on each call, successful or not: the error must be kept when the
                       // callback fails and dropped when it succeeds.
                       zrtSetErrorKind(ZERR_AGAIN);
                       *count = *static_cast<size_t*>(context);
                       return *count != SIZE_MAX;
                     },
                 .Flush = [](ptr) { return false; },
                 .Close = [](ptr) { return false; }};
  // Held as a plain pointer because the result of destroying it is checked at the end.
  zwriter* writer = zrtWriterCreate(&ops, &reported);
  EXPECT_FAILS(zrtWriterWriteFull(writer, "ab", 2, nullptr), ZERR_IO,
               "writer callback made no progress");
  // One more than the 2 bytes offered, so the count can't be true.
  reported = 3;
  EXPECT_FAILS(zrtWriterWrite(writer, "ab", 2, nullptr), ZERR_INTERNAL);

  // The same static error twice in a row is still the procedure's own.
  reported = SIZE_MAX;
  EXPECT_FALSE(zrtWriterWrite(writer, "ab", 2, nullptr) ||
               zrtWriterWrite(writer, "ab", 2, nullptr));
  EXPECT_ERROR(ZERR_AGAIN);

  // The write takes two calls of 1 byte. Both raise ZERR_AGAIN and succeed, and the older
  // ZERR_TIMEOUT must still be current afterwards.
  reported = 1;
  zrtSetErrorKind(ZERR_TIMEOUT);
  EXPECT_TRUE(zrtWriterWriteFull(writer, "ab", 2, nullptr));
  EXPECT_EQ(zrtErrorKind(zrtGetError()), ZERR_TIMEOUT);
  // Flush and Close fail without raising anything, so the general messages appear.
  EXPECT_FALSE(zrtWriterFlush(writer));
  EXPECT_ERROR(ZERR_IO, "writer flush failed");
  EXPECT_FAILS(zrtWriterDestroy(writer), ZERR_IO, "writer close failed");
}

TEST(Writer, GapsReadAsZeros) {
  char memory[] = "########";
  Buffer buffer(zrtBufferCreate());
  for (zwriter* writer : {zrtWriterFromMemory(memory, 8), zrtWriterFromBuffer(buffer.get())}) {
    uint64 place;
    EXPECT_TRUE(zrtWriterWriteFull(writer, "ab", 2, nullptr));
    // 2 past a size of 2 is 4, and the byte written there makes the size 5.
    EXPECT_TRUE(zrtWriterSeek(writer, 2, ZSEEK_END, &place) && place == 4);
    EXPECT_TRUE(zrtWriterWriteFull(writer, "c", 1, nullptr));
    // From 5, a step of -6 would end before the start. INT64_MIN is the offset whose negation
    // doesn't fit in an int64.
    EXPECT_FAILS(zrtWriterSeek(writer, -6, ZSEEK_CURRENT, nullptr), ZERR_RANGE);
    EXPECT_FAILS(zrtWriterSeek(writer, INT64_MIN, ZSEEK_END, nullptr), ZERR_RANGE);
    EXPECT_TRUE(zrtWriterSize(writer, &place) && place == 5 && zrtWriterDestroy(writer));
  }
  // Two '#' in the gap became zeros, while the sixth byte, 23, is a '#' that no write reached.
  EXPECT_EQ(toHex({memory, 6}), "616200006323");
  EXPECT_EQ(toHex(contents(buffer.get())), "6162000063");
}

TEST(Reader, NoticesThatItsBufferShrank) {
  Buffer buffer(zrtBufferFrom(B("abcd")));
  Reader reader(zrtReaderFromBuffer(buffer.get()));
  char out[3];
  EXPECT_TRUE(zrtReaderReadFull(reader.get(), out, 3, nullptr));
  // The reader's position, 3, now lies beyond the buffer's size of 0.
  zrtBufferClear(buffer.get());
  EXPECT_FAILS(zrtReaderRead(reader.get(), out, 1, nullptr), ZERR_STATE);
  EXPECT_FAILS(zrtReaderSeek(reader.get(), 0, ZSEEK_START, nullptr), ZERR_IO, "reader seek failed");
}

TEST(LineReader, EndingsAndLimitsHoweverTheInputIsCut) {
  // The number after the slash is the length of the line's ending. A lone '\r' is text here,
  // unlike in zrtStrLinesNext(), so "abc\r" is 4 bytes against a limit of 3. An ending doesn't
  // count, so "abc\r\n" fits.
  std::pair<cstr, cstr> cases[] = {{"", ""},
                                   {"a\nb", "a/1 b/0 "},
                                   {"\n\r\nb\r", "/1 /2 b\r/0 "},
                                   {"abc\r\nd\re\n", "abc/2 d\re/1 "},
                                   {"a\nabcd\n", "a/1 too long"},
                                   {"abc\r", "too long"},
                                   {"abc\r\r\n", "too long"}};
  for (auto [text, expected] : cases) {
    // Steps of 1 and 2 can part the '\r' and '\n' of one ending between two reads, which must not
    // change the lines.
    for (size_t step : {1, 2, 100}) {
      Trickle source{text, step};
      Reader reader = source.reader();
      Handle<zlinereader, zrtLineReaderDestroy> lines(zrtLineReaderCreate(reader.get(), 3));
      std::string seen;
      zlineview line;
      zlinenext next;
      while ((next = zrtLineReaderNext(lines.get(), &line)) == ZLINE_NEXT_LINE) {
        seen += std::string(asText(line.Text)) + "/" + std::to_string(line.End) + " ";
      }
      if (next == ZLINE_NEXT_ERROR && takeError(ZERR_RANGE)) seen += "too long";
      EXPECT_EQ(seen, expected);
      // The end and a failure both last: another call gives the same result, and after a line that
      // was too long it raises ZERR_STATE.
      EXPECT_EQ(zrtLineReaderNext(lines.get(), &line), next);
      EXPECT_TRUE(next == ZLINE_NEXT_END || takeError(ZERR_STATE));
    }
  }
}

TEST(LineReader, OwnershipPassesOnlyOnSuccess) {
  std::string text(20'000, 'x');
  failEachAllocation([&] {
    zbuffer* buffer = zrtBufferFrom(B(text));
    zreader* reader = buffer ? zrtReaderTakeBuffer(&buffer) : nullptr;
    zlinereader* lines = reader ? zrtLineReaderTake(&reader, text.size()) : nullptr;
    zlineview line;
    bool read =
        lines && zrtLineReaderNext(lines, &line) == ZLINE_NEXT_LINE && asText(line.Text) == text;
    // This relies on each successful take setting the pointer it was given to null, so what is
    // destroyed here is only what no one took over.
    zrtBufferDestroy(buffer);
    // Both destroys stand before `read`, so a failed read doesn't skip them. Destroying a null
    // reader succeeds, which lets the chain go on to `lines`.
    return zrtReaderDestroy(reader) && zrtLineReaderDestroy(lines) && read;
  });
}

}  // namespace
}  // namespace zrt::test
