/*
 * Tests name lookup at two levels: direct calls that ask the system, and a resolver object whose
 * lookup function is the fake one of FakeResolver. Requests of the fixture go through ask(), which
 * counts callbacks, while answer() also waits for the end and turns the result into text, so that
 * addresses and error messages compare alike. The resolver starts at its first use, be it a
 * request or stats(), so a test sets its configuration before that. Several tests destroy the
 * resolver before they read the final counts.
 */
#include <filesystem>

#include "platform/system_error.h"
#include "testing/memory_testing.h"
#include "zrt/net/resolver_testing.h"

namespace zrt::net {
namespace {

using namespace test;

// Takes ownership of the list. Null stands for a failed call, whose error is taken and becomes the
// text; otherwise the first address does.
std::string describe(znetaddrlist* owned) {
  AddressListPtr list(owned);
  if (!list) return zrtErrorMessage(ErrorPtr(zrtTakeError()).get());
  return takeText(zrtNetAddrEndpointString(zrtNetAddrListGet(list.get(), 0)));
}

TEST(Lookup, ReadsNumbersItselfAndAsksTheSystemForNames) {
  EXPECT_EQ(describe(zrtNetResolve("[::1]", 443, ZNET_FAMILY_UNSPEC)), "[::1]:443");
  // The literal is recognised before the family matters, so this ends in a mismatch and not in a
  // failed lookup.
  EXPECT_EQ(describe(zrtNetLookup("127.0.0.1", ZNET_FAMILY_IPV6)),
            "numeric host does not match requested family");
  EXPECT_EQ(describe(zrtNetLookup("localhost", znetfamily(5))), "unsupported DNS address family");
  znetaddr address;
  ASSERT_TRUE(zrtNetResolveOne(&address, "localhost", 80, ZNET_FAMILY_IPV4));
  EXPECT_EQ(takeText(zrtNetAddrEndpointString(&address)), "127.0.0.1:80");
  // The system reads this short form as IPv4 too, and so refuses it without asking anybody.
  EXPECT_FAILS(zrtNetLookup("127.1", ZNET_FAMILY_IPV6), ZERR_NOT_FOUND,
               "host name resolution failed");
  // Called once more for an error whose system code can be read. The text is glibc's for
  // EAI_ADDRFAMILY.
  EXPECT_EQ(zrtNetLookup("127.1", ZNET_FAMILY_IPV6), nullptr);
  EXPECT_STREQ(platform::errorText(zrtErrorSystemCode(ErrorPtr(zrtTakeError()).get())),
               "Address family for hostname not supported");
}

class Resolver : public testing::Test {
 protected:
  Resolver() {
    for (cstr host : {"a", "b", "c", "slow"}) resolver.names[host] = {ipAddress("127.0.0.7")};
  }

  // Converting `resolver` starts it if need be. The callback gets the address of `callbacks`, so a
  // cancelled request counts as well as an answered one.
  ResolveOpPtr ask(cstr host, znetfamily family = ZNET_FAMILY_UNSPEC) {
    auto done = [](znetresolveop*, ptr counter) { count(counter); };
    return ResolveOpPtr(zrtNetResolverResolve(resolver, host, family, done, &callbacks));
  }
  std::string answer(cstr host, znetfamily family = ZNET_FAMILY_UNSPEC) {
    ResolveOpPtr request = ask(host, family);
    eventually([&] { return request->hasEnded(); });
    return describe(zrtNetResolveOpResult(request.get()));
  }
  // Occupies a thread.
  ResolveOpPtr hang() {
    ResolveOpPtr request = ask("slow");
    // A queued request doesn't hold a worker yet, so what a test asks next could still overtake
    // it.
    eventually([&] { return request->state == ZNET_RESOLVE_RUNNING; });
    return request;
  }

  // Members are destroyed in reverse order: the resolver goes first, while the counter that its
  // last callbacks write to still exists, and the leak check comes last.
  ExpectNoLeaks noLeaks;
  Counter callbacks = 0;
  FakeResolver resolver;
};

TEST_F(Resolver, AThousandRequestsShareOneLookupAndOutliveTheResolver) {
  std::vector<ResolveOpPtr> requests;
  // Letter case doesn't separate hosts: the first request starts a lookup and the other 999 join
  // it.
  for (int i = 0; i < 1000; i++) requests.push_back(ask(i % 2 ? "SLOW" : "slow"));
  EXPECT_FAILS(zrtNetResolveOpResult(requests[0].get()), ZERR_AGAIN);
  EXPECT_EQ(resolver.stats().Coalesced, 999);
  EXPECT_EQ(answer("a"), "127.0.0.7:0");

  resolver.destroy();
  // One lookup for "slow" and one for "a", but a callback for each request: 1000 + 1.
  EXPECT_EQ(resolver.lookups, 2);
  EXPECT_EQ(callbacks, 1001);
  // Requests keep their results without the resolver, and one that has ended can't be cancelled
  // any more.
  EXPECT_EQ(describe(zrtNetResolveOpResult(requests[999].get())), "127.0.0.7:0");
  EXPECT_FALSE(zrtNetResolveOpCancel(requests[0].get()));
}

TEST_F(Resolver, HasNoThreadsUntilItIsAsked) {
  auto threads = [] {
    // Linux lists one entry here for each thread of the process.
    return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {});
  };
  resolver.config.Workers = 32;
  auto before = threads();
  // stats() creates the resolver, which reports its 32 workers although no thread runs for them
  // yet.
  ASSERT_EQ(resolver.stats().Workers, 32);
  EXPECT_LE(threads(), before);
  answer("a");
  EXPECT_GE(threads(), 32);
}

TEST_F(Resolver, CachesWhatWasUsedLastAlsoAFailure) {
  resolver.config.CacheEntries = 2;
  resolver.config.FailureTTL = kPatience;
  std::string lookups;
  // With room for two: a and b are looked up (1, 2), a is cached (2), c pushes out b (3), a is
  // cached (3), b pushes out c (4), "unknown" pushes out a (5) and its failure is then cached (5).
  for (cstr host : {"a", "b", "a", "c", "a", "b", "unknown", "unknown"}) {
    answer(host);
    lookups += std::to_string(resolver.lookups);
  }
  EXPECT_EQ(lookups, "12233455");
  EXPECT_EQ(answer("unknown"), "no such host");
  // The family is part of the key: "b" is still cached for UNSPEC, yet this asks again.
  answer("b", ZNET_FAMILY_IPV4);
  EXPECT_EQ(resolver.lookups, 6);
  EXPECT_TRUE(zrtNetResolverClear(resolver));
  EXPECT_EQ(resolver.stats().CachedResults, 0);
  EXPECT_TRUE(eventually([&] { return resolver.stats().Outstanding == 0; }));
}

TEST_F(Resolver, AsksAgainWhenAnAnswerHasExpiredOrWasNotKept) {
  resolver.config.SuccessTTL = 1;
  resolver.config.FailureTTL = 0;
  for (cstr host : {"a", "a", "unknown", "unknown"}) answer(host), zrtSleep(1);
  EXPECT_EQ(resolver.lookups, 4);
  // The entry that counts is that of "a", even after its time has passed. With a lifetime of 0 the
  // failures were not stored.
  EXPECT_EQ(resolver.stats().CachedResults, 1);
}

TEST_F(Resolver, KeepsTheLettersOfAnInterface) {
  // The fake finds names by exact match, so an answer proves that the resolver made the address
  // lower case but left "enP4" alone, as interface names are case-sensitive.
  resolver.names["fe80::a%enP4"] = {ipAddress("fe80::a%4")};
  EXPECT_EQ(answer("FE80::A%enP4"), "[fe80::a%4]:0");
}

TEST_F(Resolver, DistrustsItsLookup) {
  resolver.names["port"] = {ipAddress("127.0.0.1", 80)};
  EXPECT_EQ(answer("port"), "resolver lookup returned an invalid address list");
  // The fake ignores the family for names it knows, so it offers an IPv4 address for an IPv6
  // request.
  EXPECT_EQ(answer("a", ZNET_FAMILY_IPV6), "resolver lookup returned an invalid address list");
}

TEST_F(Resolver, KeepsItsLimits) {
  resolver.config.Workers = 1;
  resolver.config.QueryLimit = 2;
  resolver.config.RequestLimit = 3;
  resolver.config.HostLimit = 4;
  // Requests count even after their handles are dropped. "slow" and "a" fill the two queries, so
  // "b" is refused; the second "a" joins a query but is the third request, so the next one is
  // refused. "abcde" is one letter too long, and that refusal is not counted in Rejected.
  hang();
  EXPECT_TRUE(ask("a"));
  EXPECT_FAILS(ask("b"), ZERR_AGAIN, "resolver unique query limit reached");
  EXPECT_TRUE(ask("a"));
  EXPECT_FAILS(ask("a"), ZERR_AGAIN, "resolver request limit reached");
  EXPECT_FAILS(ask("abcde"), ZERR_RANGE, "host name exceeds the configured limit");
  EXPECT_EQ(resolver.stats().Rejected, 2);
}

TEST_F(Resolver, DropsAQueuedLookupOnlyWithItsLastRequest) {
  resolver.config.Workers = 1;
  // Initialised from left to right, so the single worker hangs before the others are queued.
  ResolveOpPtr running = hang(), alone = ask("a"), leaving = ask("b"), staying = ask("b");
  for (auto* request : {&running, &alone, &leaving}) {
    EXPECT_TRUE(zrtNetResolveOpCancel(request->get()));
  }
  // Left are "slow", whose running lookup can't be withdrawn, and "b", which `staying` still
  // wants. "a" has lost its last request and is never looked up.
  EXPECT_EQ(resolver.stats().ActiveQueries, 2);
  resolver.destroy();
  EXPECT_EQ(resolver.lookups, 2);
  EXPECT_EQ(callbacks, 4);
  EXPECT_EQ(describe(zrtNetResolveOpResult(running.get())), "DNS resolve operation was cancelled");
  EXPECT_EQ(staying->state, ZNET_RESOLVE_RESOLVED);
}

TEST_F(Resolver, CallsBackOnceWhateverRaces) {
  resolver.config.CacheEntries = 1;
  // Started before the race, because the conversion creates the resolver without a lock and two
  // askers could each create one.
  znetresolver* started = resolver;
  Step asker = [&] {
    for (int i = 0; i < 1000; i++) {
      ResolveOpPtr request = ask(i % 3 ? "a" : "b");
      // Depending on timing, this hits a request that is queued, running or already ended. Each
      // must still call back exactly once, hence 3 * 1000 below.
      if (i % 2) zrtNetResolveOpCancel(request.get());
      if (i % 50 == 0) zrtNetResolverClear(started);
    }
  };
  race({asker, asker, asker});
  resolver.destroy();
  EXPECT_EQ(callbacks, 3000);
}

TEST_F(Resolver, RefusesToBeDestroyedByItsOwnThread) {
  auto done = [](znetresolveop* request, ptr) {
    // On a thread of the resolver, destroying it would mean waiting for the caller itself.
    EXPECT_FAILS(zrtNetResolverDestroy(request->resolver), ZERR_STATE);
  };
  zrtNetResolveOpDestroy(zrtNetResolverResolve(resolver, "a", ZNET_FAMILY_UNSPEC, done, nullptr));
}

TEST_F(Resolver, FuturesEndAsTheirRequestsDo) {
  auto start = [&](cstr host) {
    return async::FuturePtr(zrtNetResolveAsync(resolver, host, ZNET_FAMILY_UNSPEC));
  };
  async::FuturePtr found = start("a"), missing = start("unknown"), slow = start("slow");
  // "slow" hangs until release(), so the cancellation can't lose against an answer.
  zrtFutureCancel(slow.get());
  EXPECT_EQ(endOf(slow.get()), ZFUTURE_CANCELLED);
  EXPECT_EQ(endOf(missing.get()), ZFUTURE_FAILED);
  ASSERT_EQ(endOf(found.get()), ZFUTURE_RESOLVED);
  EXPECT_EQ(zrtNetAddrListCount(static_cast<znetaddrlist*>(zrtFutureValue(found.get()))), 1);
  // An empty host is refused at the start and doesn't become a future that fails later.
  EXPECT_FAILS(start(""), ZERR_ARGUMENT);
}

}  // namespace
}  // namespace zrt::net
