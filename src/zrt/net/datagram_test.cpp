#include <cstring>

#include "zrt/net/socket_testing.h"

namespace zrt::test {
namespace {

constexpr uint32 kPacketFacts = ZNET_DGRAM_META_DESTINATION | ZNET_DGRAM_META_INTERFACE |
                                ZNET_DGRAM_META_HOP_LIMIT | ZNET_DGRAM_META_TRAFFIC_CLASS;

struct Datagram {
  explicit Datagram(znetsocket socket) {
    char data[4096];
    size_t size;
    EXPECT_EQ(zrtNetSocketRecvMsg(socket, data, sizeof data, &size, &remote, &meta),
              ZNET_RESULT_OK);
    text.assign(data, size);
  }

  std::string text;
  znetaddr remote;
  znetdgrammeta meta;
};

znetresult sendWith(znetsocket socket, std::string_view text, znetaddr remote,
                    znetdgramcontrol control) {
  size_t sent;
  return zrtNetSocketSendMsg(socket, text.data(), text.size(), &sent, &remote, &control);
}

TEST(Datagram, ControlsAndOptionsOfTheSenderArriveAsMetadata) {
  const struct {
    cstr bound, source, destination;
  } cases[] = {{"0.0.0.0", "127.0.0.3", "127.0.0.2"},
               {"::", "::1", "::1"},
               {"::", "::ffff:127.0.0.3", "::ffff:127.0.0.2"}};
  for (auto [bound, source, destination] : cases) {
    SCOPED_TRACE(source);
    znetaddr address = ipAddress(bound);
    SocketPtr socket = openSocket(ZNET_SOCKET_DGRAM, 0, znetfamily(address.Family));
    zrtNetSocketSet(socket.get(), ZNET_OPTION_IPV6_ONLY, 0);
    ASSERT_TRUE(zrtNetSocketBind(socket.get(), &address) &&
                zrtNetSocketLocal(socket.get(), &address));
    ASSERT_TRUE(zrtNetSocketDgramMetaSet(socket.get(), kPacketFacts));
    znetdgramcontrol control{.Flags = ZNET_DGRAM_CONTROL_SOURCE | ZNET_DGRAM_CONTROL_HOP_LIMIT |
                                      ZNET_DGRAM_CONTROL_TRAFFIC_CLASS,
                             .Source = ipAddress(source),
                             .HopLimit = 7,
                             .TrafficClass = 0x28};
    znetaddr self = ipAddress(destination, address.Port);
    ASSERT_EQ(sendWith(socket.get(), "ping", self, control), ZNET_RESULT_OK);

    Datagram got(socket.get());
    EXPECT_EQ(got.text, "ping");
    EXPECT_TRUE(zrtNetAddrSameIP(&got.remote, &control.Source));
    EXPECT_EQ(got.meta.Flags, kPacketFacts);
    EXPECT_EQ(std::memcmp(got.meta.Destination.Address, self.Address, 16), 0);
    EXPECT_NE(got.meta.Interface, 0u);
    EXPECT_EQ(got.meta.HopLimit, 7);
    EXPECT_EQ(got.meta.TrafficClass, 0x28);

    ASSERT_TRUE(zrtNetSocketSet(socket.get(), ZNET_OPTION_HOP_LIMIT, 9) &&
                zrtNetSocketSet(socket.get(), ZNET_OPTION_TRAFFIC_CLASS, 0x50));
    ASSERT_EQ(sendWith(socket.get(), "pong", self, {}), ZNET_RESULT_OK);
    Datagram next(socket.get());
    EXPECT_EQ(next.meta.HopLimit, 9);
    EXPECT_EQ(next.meta.TrafficClass, 0x50);

    ASSERT_TRUE(zrtNetSocketDgramMetaSet(socket.get(), ZNET_DGRAM_META_DESTINATION));
    ASSERT_EQ(sendWith(socket.get(), "", self, {}), ZNET_RESULT_OK);
    EXPECT_EQ(Datagram(socket.get()).meta.Flags, ZNET_DGRAM_META_DESTINATION);
  }
}

TEST(Datagram, SegmentsAreCutAndJoined) {
  BoundSocket socket(ZNET_SOCKET_DGRAM);
  if (!(zrtNetSocketDgramCapabilities(socket.get()) & ZNET_DGRAM_CAP_SEGMENT_RECEIVE)) GTEST_SKIP();
  znetdgramcontrol control{.Flags = ZNET_DGRAM_CONTROL_SEGMENT_SIZE, .SegmentSize = 4};
  ASSERT_EQ(sendWith(socket.get(), "aaaabb", socket.address, control), ZNET_RESULT_OK);
  EXPECT_EQ(Datagram(socket.get()).text, "aaaa");
  EXPECT_EQ(Datagram(socket.get()).text, "bb");

  ASSERT_TRUE(zrtNetSocketDgramMetaSet(socket.get(), ZNET_DGRAM_META_SEGMENT_SIZE));
  ASSERT_EQ(sendWith(socket.get(), "aaaabb", socket.address, control), ZNET_RESULT_OK);
  Datagram joined(socket.get());
  EXPECT_EQ(joined.text, "aaaabb");
  EXPECT_EQ(joined.meta.SegmentSize, 4u);
}

TEST(Datagram, BadControlsAreRefused) {
  constexpr cstr kSource = "datagram source address, family or port is invalid";
  constexpr cstr kSegments = "datagram segmentation size or segment count is out of range";
  const struct {
    znetdgramcontrol control;
    zerrkind kind;
    cstr message;
  } cases[] = {
      {{32}, ZERR_ARGUMENT, "unknown datagram control flag"},
      {{ZNET_DGRAM_CONTROL_SOURCE, ipAddress("127.0.0.1", 53)}, ZERR_ARGUMENT, kSource},
      {{ZNET_DGRAM_CONTROL_SOURCE, ipAddress("0.0.0.0")}, ZERR_ARGUMENT, kSource},
      {{.Flags = ZNET_DGRAM_CONTROL_HOP_LIMIT, .HopLimit = -1},
       ZERR_RANGE,
       "datagram hop limit is out of range"},
      {{.Flags = ZNET_DGRAM_CONTROL_SEGMENT_SIZE, .SegmentSize = 0}, ZERR_RANGE, kSegments},
      {{.Flags = ZNET_DGRAM_CONTROL_SEGMENT_SIZE, .SegmentSize = 1}, ZERR_RANGE, kSegments},
  };
  BoundSocket socket(ZNET_SOCKET_DGRAM);
  for (const auto& [control, kind, message] : cases) {
    EXPECT_EQ(sendWith(socket.get(), std::string(65, 'x'), socket.address, control),
              ZNET_RESULT_ERROR);
    EXPECT_ERROR(kind, message);
  }
  EXPECT_FAILS(zrtNetSocketDgramMetaSet(socket.get(), ZNET_DGRAM_META_TRUNCATED), ZERR_ARGUMENT,
               "unknown datagram metadata flag");
}

TEST(Datagram, BatchesCountAPrefix) {
  BoundSocket socket(ZNET_SOCKET_DGRAM);
  znetaddr v6 = ipAddress("::1", 9);
  znetdgramsend out[] = {{&socket.address, "one", 3},
                         {&socket.address, "too long", 8},
                         {&socket.address},
                         {&socket.address, "4", 1},
                         {&v6}};
  size_t count;
  EXPECT_EQ(zrtNetSocketSendBatch(socket.get(), out, 5, &count), ZNET_RESULT_ERROR);
  EXPECT_ERROR(ZERR_ARGUMENT, "socket address family mismatch");
  EXPECT_EQ(zrtNetSocketSendBatch(socket.get(), out, 4, &count), ZNET_RESULT_OK);
  EXPECT_EQ(count, 4u);

  char data[8][4];
  znetdgramrecv in[8];
  for (int i = 0; i < 8; i++) in[i] = {data[i], 4};
  EXPECT_EQ(zrtNetSocketRecvBatch(socket.get(), in, 8, &count), ZNET_RESULT_OK);
  EXPECT_EQ(count, 1u) << "a blocking socket must not wait twice";
  EXPECT_TRUE(zrtNetAddrEqual(&in[0].Remote, &socket.address));

  ASSERT_TRUE(zrtNetSocketSet(socket.get(), ZNET_OPTION_NONBLOCK, 1));
  size_t total = 0;
  while (total < 3 &&
         zrtNetSocketRecvBatch(socket.get(), in + total, 8 - total, &count) != ZNET_RESULT_ERROR) {
    total += count;
  }
  EXPECT_EQ(in[0].Result, ZNET_RESULT_TRUNCATED);
  EXPECT_EQ(std::string(data[0], in[0].Size), "too ");
  EXPECT_EQ(in[1].Result, ZNET_RESULT_OK);
  EXPECT_EQ(in[1].Size, 0u);
  EXPECT_EQ(in[3].Result, ZNET_RESULT_AGAIN);
  EXPECT_EQ(zrtNetSocketRecvBatch(socket.get(), in, 8, &count), ZNET_RESULT_AGAIN);
}

TEST(Datagram, MulticastReachesMembersOnly) {
  BoundSocket member(ZNET_SOCKET_DGRAM, 0, "0.0.0.0"), outsider(ZNET_SOCKET_DGRAM, 0, "0.0.0.0"),
      sender(ZNET_SOCKET_DGRAM);
  znetaddr loopback = ipAddress("127.0.0.1"), group = ipAddress("239.1.2.3");
  EXPECT_FAILS(zrtNetSocketMulticastJoin(member.get(), &loopback, nullptr), ZERR_ARGUMENT,
               "invalid multicast group or interface");
  ASSERT_TRUE(zrtNetSocketMulticastJoin(member.get(), &group, &loopback));
  ASSERT_TRUE(zrtNetSocketMulticastInterface(sender.get(), &loopback) &&
              zrtNetSocketMulticastLoop(sender.get(), true) &&
              zrtNetSocketMulticastHopLimit(sender.get(), 0));
  for (uint16 port : {member.address.Port, outsider.address.Port}) {
    group.Port = loopback.Port = port;
    EXPECT_EQ(sendWith(sender.get(), "group", group, {}), ZNET_RESULT_OK);
    EXPECT_EQ(sendWith(sender.get(), "direct", loopback, {}), ZNET_RESULT_OK);
  }
  EXPECT_EQ(Datagram(member.get()).text, "group");
  EXPECT_EQ(Datagram(outsider.get()).text, "direct");
  EXPECT_TRUE(zrtNetSocketMulticastLeave(member.get(), &group, &loopback));
  EXPECT_FAILS(zrtNetSocketMulticastLeave(member.get(), &group, &loopback), ZERR_IO,
               "leaving multicast group failed");
}

}  // namespace
}  // namespace zrt::test
