/*
 * Exercises buffer chains, their block pool and the length framer through the public calls. The
 * fixture gives each test a fresh default pool with one buffer on it, and its teardown fails the
 * test if bytes are still live or the pool cannot be destroyed. A long random run is checked
 * against a plain string, while the shorter tests pin exact counts, limits and error messages.
 * Those numbers follow from the default block classes, so changing the defaults changes what is
 * expected here.
 */
#include <random>

#include "testing/test.h"
#include "zrt/core/owned.h"
#include "zrt/net_frame.h"

namespace zrt::net {
namespace {

// The pool comes from its member initializer, so it exists when the constructor body sets up the
// buffer. The destructor has to clear first, because a pool with live blocks refuses to be
// destroyed.
class NetBuffer : public testing::Test {
 protected:
  NetBuffer() { zrtNetBufInit(&buffer, pool); }
  ~NetBuffer() {
    zrtNetBufClear(&buffer);
    EXPECT_EQ(info().LiveBytes, 0u);
    EXPECT_TRUE(zrtNetBufPoolDestroy(pool));
  }

  znetbufpoolinfo info() {
    znetbufpoolinfo result;
    zrtNetBufPoolGet(pool, &result);
    return result;
  }

  // Shrinks to what was really copied, so a peek that meets the end or a file extent gives a
  // shorter string.
  std::string peek(size_t offset, size_t size) {
    std::string result(size, '\0');
    result.resize(zrtNetBufPeek(&buffer, offset, result.data(), size));
    return result;
  }

  static void countRelease(ptr count, cbytes, size_t) { ++*static_cast<int*>(count); }

  znetbufpool* pool = zrtNetBufPoolCreate(nullptr);
  znetbuf buffer;
};

// The string holds what the buffer should contain after every step. The seed is fixed, so a
// failing round comes up again in the next run of the same length.
TEST_F(NetBuffer, BehavesLikeAString) {
  std::mt19937 random(1);
  std::string model;
  for (size_t round = test::rounds(20000, 2000000); round--;) {
    // Never empty, which the take and the reservation need. About one in 16 may reach 3000 bytes,
    // enough to overflow the smaller classes; the others mostly share a tail.
    std::string data(1 + random() % (random() % 16 ? 40 : 3000), '\0');
    for (char& c : data) c = random();
    // May equal the full size, so offsets right at the end are tried too.
    size_t some = random() % (model.size() + 1);
    znetbuf other{};
    znetwspan room;
    znetspan span;
    switch (random() % 7) {
      case 0:
        ASSERT_TRUE(zrtNetBufAppend(&buffer, data.data(), data.size()));
        model += data;
        break;
      case 1:
        ASSERT_TRUE(zrtNetBufPrepend(&buffer, data.data(), data.size()));
        model = data + model;
        break;
      case 2:
        // `other` has no pool, so the move mixes heap blocks into a pooled chain.
        ASSERT_TRUE(zrtNetBufAppendTake(&other, zrtMemDup(data.data(), data.size()), data.size()));
        ASSERT_TRUE(zrtNetBufMove(&buffer, &other));
        model += data;
        break;
      case 3:  // Consuming under a reservation, which is then committed or given up.
        ASSERT_TRUE(zrtNetBufReserve(&buffer, data.size(), &room));
        // Half the time everything is consumed, which empties a reserved tail while `room` still
        // points into it.
        if (random() % 2) some = model.size();
        ASSERT_EQ(zrtNetBufConsume(&buffer, some), some);
        // An empty commit goes through the cancel path.
        if (random() % 2) data.clear();
        memcpy(room.Data, data.data(), data.size());
        ASSERT_TRUE(zrtNetBufCommit(&buffer, data.size()));
        model = model.substr(some) + data;
        break;
      case 4:
        ASSERT_TRUE(zrtNetBufPullup(&buffer, some, &span));
        ASSERT_EQ(asText(zbytesview{span.Data, span.Size}), model.substr(0, some));
        break;
      case 5:
        ASSERT_EQ(zrtNetBufFind(&buffer, data[0], some), model.find(data[0], some));
        break;
      default:
        ASSERT_EQ(peek(some, data.size()), model.substr(some, data.size()));
    }
    ASSERT_EQ(buffer.Size, model.size());
    // One span more than needed, so a surplus would show. There are no file extents here, so
    // equality means that no empty block stayed linked.
    std::vector<znetspan> spans(buffer.Blocks + 1);
    ASSERT_EQ(zrtNetBufSpans(&buffer, spans.data(), spans.size()), buffer.Blocks);
  }
}

TEST_F(NetBuffer, PoolReusesItsClassesAndCountsThem) {
  std::string data(40000, 'x');
  // 600 bytes do not fit in 512 and take a block of 2048.
  zrtNetBufAppend(&buffer, data.data(), 600);
  EXPECT_EQ(info().LiveBytes, 2048u);
  EXPECT_FAILS(zrtNetBufPoolDestroy(pool), ZERR_STATE, "buffer pool still owns live blocks");
  zrtNetBufClear(&buffer);
  zrtNetBufAppend(&buffer, data.data(), 40000);
  // The block of 40000 is exactly full, so these 513 bytes reuse the cached 2048, and the peak is
  // 40000 + 2048.
  zrtNetBufAppend(&buffer, data.data(), 513);
  EXPECT_EQ(info().PeakBytes, 42048u);
  zrtNetBufClear(&buffer);
  EXPECT_EQ(info().AllocCount, 2u);
  EXPECT_EQ(info().ReuseCount, 1u);
  EXPECT_EQ(info().DynamicCount, 1u);
  // Each append fills a block of its own. Of the 20, the cache keeps 16, its limit for that class;
  // with the 2048 from before that makes 17.
  for (int i = 0; i < 20; i++) zrtNetBufAppend(&buffer, data.data(), 32768);
  zrtNetBufClear(&buffer);
  EXPECT_EQ(info().CachedBlocks, 17u);
  // The 16 large blocks go first, and what remains is exactly 2048 bytes.
  EXPECT_EQ(zrtNetBufPoolTrim(pool, 2048), 16u);

  znetbufpoolconfig config = {{8, 8, 16, 32}, {}, 1};
  EXPECT_FAILS(zrtNetBufPoolCreate(&config), ZERR_VALUE);
}

TEST_F(NetBuffer, ReservationShutsOutOtherWriters) {
  znetwspan room;
  zrtNetBufAppend(&buffer, "ab", 2);
  ASSERT_TRUE(zrtNetBufReserve(&buffer, 1, &room));
  // A block of 512 less the two bytes in it.
  EXPECT_EQ(room.Size, 510u);
  EXPECT_FAILS(zrtNetBufAppend(&buffer, "c", 1), ZERR_STATE);
  EXPECT_FAILS(zrtNetBufAppendBorrow(&buffer, "c", 1), ZERR_STATE);
  EXPECT_FAILS(zrtNetBufReserve(&buffer, 1, &room), ZERR_STATE);
  // One byte too many. The reservation survives the failure, and the cancel below still finds it.
  EXPECT_FAILS(zrtNetBufCommit(&buffer, 511), ZERR_RANGE);
  room.Data[509] = 's';
  zrtNetBufCancelChecked(&buffer);
  // The block is still the linked tail because of "ab", so its room may be looked at after the
  // cancel.
  EXPECT_EQ(room.Data[509], 0);
  EXPECT_FAILS(zrtNetBufCancel(&buffer), ZERR_STATE, "network buffer has no write reservation");
  EXPECT_FAILS(zrtNetBufReserve(&buffer, SIZE_MAX - 8, &room), ZERR_RANGE, "memory size overflow");
  EXPECT_EQ(peek(0, 9), "ab");
  ASSERT_TRUE(zrtNetBufReserve(&buffer, 1000, &room));  // The clear takes a new block back too.
}

TEST_F(NetBuffer, ReadersStopAtAFileAndRangesAreReleasedOnce) {
  int released = 0;
  znetfilerange range{};
  zrtNetBufAppendRef(&buffer, "ab", 2, countRelease, &released);
  zrtNetBufAppendFile(&buffer, &range, 100, countRelease, &released);
  zrtNetBufAppend(&buffer, "z", 1);
  // A refused range is not released, so the count below stays exact.
  EXPECT_FAILS(zrtNetBufAppendRef(&buffer, "", 0, countRelease, &released), ZERR_ARGUMENT);
  EXPECT_EQ(peek(0, 200), "ab");
  EXPECT_EQ(zrtNetBufFind(&buffer, 'z', 0), ZRT_NPOS);
  znetspan span;
  EXPECT_FAILS(zrtNetBufPullup(&buffer, 3, &span), ZERR_STATE,
               "buffer prefix contains a file extent");
  // Takes the 2 bytes of "ab" and 99 of the file's 100. Only the first range is finished, and the
  // file extent is left at the front with one byte.
  zrtNetBufConsume(&buffer, 101);
  EXPECT_EQ(released, 1);
  EXPECT_FALSE(zrtNetBufFront(&buffer, &span));
  zrtNetBufConsume(&buffer, 1);
  EXPECT_EQ(released, 2);
  EXPECT_EQ(peek(0, 200), "z");
}

TEST_F(NetBuffer, LengthFrames) {
  // An outcome reads payload offset + payload size of frame size. In the first case the field says
  // 3 and takes 2 bytes itself, so the frame is 5 and the last byte is left over. In the fourth, 5
  // read in little endian, less 3, after a field ending at 3, gives 5 again. 0x63 is 99, and its
  // own byte makes the frame 100, one above the limit.
  struct {
    znetlengthconfig config;
    const char* input;
    const char* outcome;
  } cases[] = {
      {{0, 2, 0, 2, 99}, "0003616263ff", "2+3 of 5"},
      {{0, 2, 0, 2, 99}, "00036162", "more"},
      {{0, 2, 0, 2, 99}, "00", "more"},
      {{1, 2, -3, 0, 99, ZNET_FRAME_LITTLE_ENDIAN}, "ff05006162", "0+5 of 5"},
      {{0, 1, 0, 0, 99}, "63", "frame exceeds configured limit"},
      {{0, 1, -2, 0, 99}, "01", "length frame boundaries are invalid"},
      {{0, 1, INT64_MIN, 0, 99}, "01", "adjusted frame length is negative"},
      {{0, 8, 0, 0, 99}, "fffffffffffffff8", "declared frame length overflows"},
      {{0, 8, 1, 0, 99}, "fffffffffffffff7", "adjusted frame length overflows"},
      {{SIZE_MAX, 1, 0, 0, SIZE_MAX}, "", "invalid length frame configuration"},
  };
  for (auto& [config, input, expected] : cases) {
    zrtNetBufClear(&buffer);
    std::string data = test::fromHex(input);
    // Each byte becomes a block of its own, so a length field of several bytes lies across blocks.
    for (char& c : data) zrtNetBufAppendBorrow(&buffer, &c, 1);
    znetlengthframer framer;
    znetframe frame;
    znetframestatus status = zrtNetLengthInit(&framer, &config)
                                 ? zrtNetLengthNext(&framer, &buffer, &frame)
                                 : ZNET_FRAME_ERROR;
    std::string outcome = status == ZNET_FRAME_MORE ? "more" : zrtErrorMessage(zrtGetError());
    if (status == ZNET_FRAME_READY) {
      outcome = std::to_string(frame.PayloadOffset) + "+" + std::to_string(frame.PayloadSize) +
                " of " + std::to_string(frame.FrameSize);
    }
    EXPECT_EQ(outcome, expected);
  }
}

}  // namespace
}  // namespace zrt::net
