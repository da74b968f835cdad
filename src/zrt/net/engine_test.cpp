/*
 * Drives real engines with three workers through the public calls and checks refusals, order,
 * limits, shutdown and accounting. A test adjusts `config` first and then calls start(), which
 * creates the engine from it and picks worker 0. onWorker() runs a body on that worker and returns
 * when it has finished, while await() polls a condition up to a time limit. Timer tests pass the
 * fixture as callback data, so that record() can collect the endings. The fixture's destructor
 * destroys the engine and expects that to succeed, so a test must give back its pins first.
 */
#include <algorithm>
#include <functional>
#include <random>
#include <thread>
#include <vector>

#include "zrt/memory_debug.h"
#include "zrt/net/error.h"
#include "zrt/net/future_wait.h"
#include "zrt/net/socket_testing.h"

namespace zrt::test {
namespace {

// A post callback whose data is an atomic counter, so that several workers may share one.
void increment(znetworker*, ptr count) { ++*static_cast<std::atomic<size_t>*>(count); }

class Engine : public testing::Test {
 protected:
  Engine() {
    zrtNetEngineConfigInit(&config);
    config.Workers = 3;
    config.IdleWait = UINT64_MAX;  // So that a lost wake shows.
  }
  ~Engine() override { EXPECT_TRUE(zrtNetEngineDestroy(engine)); }

  void start() {
    engine = zrtNetEngineCreate(&config);
    ASSERT_TRUE(zrtNetEngineStart(engine));
    worker = zrtNetEngineWorker(engine, 0);
  }

  // Runs it on the first worker, after all that was posted there, and waits.
  void onWorker(std::function<void()> body) {
    // Lives in this stack frame, so `done` is stored last: once the waiter sees it, the frame and
    // the body may go.
    struct Task {
      std::function<void()>& body;
      std::atomic<bool> done;
    } task{body};
    // Captures nothing and so converts to a plain function pointer; the body reaches it through
    // the data pointer.
    auto run = [](znetworker*, ptr data) {
      static_cast<Task*>(data)->body();
      static_cast<Task*>(data)->done = true;
    };
    ASSERT_TRUE(zrtNetEnginePost(engine, 0, run, &task));
    await([&] { return task.done.load(); });
  }

  // A failed ASSERT leaves only this function, so the calling test goes on after a timeout.
  static void await(std::function<bool()> ready) {
    zdeadline deadline = zrtDeadlineAfter(60000000);
    while (!ready()) {
      ASSERT_FALSE(zrtDeadlineExpired(deadline));
      std::this_thread::yield();
    }
  }

  znetenginestats stats() {
    znetenginestats result;
    EXPECT_TRUE(zrtNetEngineStats(engine, &result));
    return result;
  }

  // The ends of timers, in their order. Read them once `ended` says that they are there.
  static void record(znetworker*, uint64 id, znetresult result, ptr self) {
    // The entry goes in before the count rises, so a test that has seen the count can read the
    // vector from its own thread. The vector has no lock: timers on different workers must not end
    // at the same moment.
    static_cast<Engine*>(self)->ends.emplace_back(id, result);
    static_cast<Engine*>(self)->ended++;
  }
  std::vector<std::pair<uint64, znetresult>> ends;
  std::atomic<size_t> ended = 0;

  znetengineconfig config;
  znetengine* engine = nullptr;
  znetworker* worker = nullptr;
};

TEST_F(Engine, RefusesBadConfigurations) {
  using Config = znetengineconfig;
  // Each change spoils one field of an otherwise good copy, so that no refusal can hide another.
  void (*changes[])(Config&) = {
      [](Config& c) { c.Workers = 257; }, [](Config& c) { c.EventBatch = 4097; },
      [](Config& c) { c.CommandCapacity = 1; }, [](Config& c) { c.TimerLimit = 0; },
      [](Config& c) { c.Backend = znetportbackend(6); }};
  for (auto change : changes) {
    Config bad = config;
    change(bad);
    EXPECT_FAILS(zrtNetEngineCreate(&bad), ZERR_ARGUMENT, "invalid network engine configuration");
  }
  // A known backend passes creation and is refused at the start, which presumes a platform without
  // kqueue. The engine must fall back to stopped, and the destructor can then destroy it.
  config.Backend = ZNET_PORT_KQUEUE;
  engine = zrtNetEngineCreate(&config);
  EXPECT_FAILS(zrtNetEngineStart(engine), ZERR_UNSUPPORTED);
  EXPECT_EQ(zrtNetEngineState(engine), ZNET_ENGINE_STOPPED);
}

TEST_F(Engine, StartSurvivesEveryFailedAllocation) {
  // Lets 0 allocations through, then 1, then 2, so that each round fails one step later, until a
  // start gets by without meeting the failure. If creation needed three, rounds 0 to 2 would give
  // no engine and round 3 would fail in the start.
  for (uint64 allowed = 0; !engine; allowed++) {
    ASSERT_TRUE(zrtMemDebugFailAfter(allowed));
    engine = zrtNetEngineCreate(&config);
    bool started = engine && zrtNetEngineStart(engine);
    zrtMemDebugFailClear();
    if (started) break;
    EXPECT_ERROR(ZERR_MEMORY);
    // With memory back, the same engine must start, so a start that failed halfway may leave
    // nothing in the way.
    EXPECT_TRUE(!engine || zrtNetEngineStart(engine));
    // Destroying null has to succeed too, for the rounds in which creation failed. The exchange
    // also keeps the loop going, since it ends once `engine` is set.
    EXPECT_TRUE(zrtNetEngineDestroy(std::exchange(engine, nullptr)));
  }
}

TEST_F(Engine, PinsAndOwnWorkersKeepItFromStopping) {
  start();
  EXPECT_TRUE(zrtNetEngineStart(engine));
  // The pool is refused here because this thread isn't the worker's.
  EXPECT_FAILS(zrtNetWorkerBufPool(worker), ZERR_STATE);
  onWorker([&] {
    EXPECT_EQ(zrtNetEngineCurrent(engine), worker);
    EXPECT_FAILS(zrtNetEngineStop(engine), ZERR_STATE,
                 "a network worker cannot stop its own engine");
  });
  ASSERT_TRUE(zrtNetEnginePin(engine));
  EXPECT_FAILS(zrtNetEngineStop(engine), ZERR_STATE);
  EXPECT_FAILS(zrtNetEngineDestroy(engine), ZERR_STATE,
               "network engine still has live network objects");
  EXPECT_TRUE(zrtNetEngineUnpin(engine));
  // The only pin is already gone, so the count must not go below zero.
  EXPECT_FAILS(zrtNetEngineUnpin(engine), ZERR_STATE);
  EXPECT_TRUE(zrtNetEngineStop(engine) && zrtNetEngineStop(engine));
  EXPECT_FAILS(zrtNetEnginePin(engine), ZERR_CLOSED);
  EXPECT_FAILS(zrtNetEnginePost(engine, 0, increment, nullptr), ZERR_CLOSED,
               "network engine is not running");
}

TEST_F(Engine, LentBlockFailsTheStopAndThePoolIsKept) {
  start();
  // Outlives the first body, so its block is still on loan when the engine is told to stop.
  znetbuf buffer;
  onWorker([&] {
    EXPECT_TRUE(zrtNetBufInit(&buffer, zrtNetWorkerBufPool(worker)) &&
                zrtNetBufAppend(&buffer, "x", 1));
  });
  EXPECT_FAILS(zrtNetEngineStop(engine), ZERR_STATE, "buffer pool still owns live blocks");
  ASSERT_TRUE(zrtNetEngineStart(engine));
  onWorker([&] {
    // The failed stop must have kept the pool, or the buffer would point to a dead one. Clearing
    // the buffer on its worker returns the block and lets the destructor succeed.
    EXPECT_EQ(buffer.Pool, zrtNetWorkerBufPool(worker));
    zrtNetBufClear(&buffer);
  });
}

TEST_F(Engine, PostsRunInOrderAndOnlyCommandsAreBounded) {
  config.CommandCapacity = 3;
  start();
  // Static because `note` can't capture and still be a callback. It is cleared for the case that
  // the test runs more than once in a process.
  static std::vector<size_t> order;
  order.clear();
  auto note = [](znetworker*, ptr number) { order.push_back(reinterpret_cast<size_t>(number)); };
  std::vector<znetpost> posts(700);
  std::atomic<size_t> commands = 0;
  // The worker is busy with this body, so nothing that it queues can run before it returns and the
  // counts below are exact.
  onWorker([&] {
    for (size_t i = 0; i < posts.size(); i++) {
      ASSERT_TRUE(zrtNetPostInit(&posts[i]) &&
                  zrtNetPost(worker, &posts[i], note, reinterpret_cast<ptr>(i)));
    }
    EXPECT_TRUE(zrtNetPostPending(&posts[0]));
    EXPECT_FAILS(zrtNetPost(worker, &posts[0], note, nullptr), ZERR_STATE,
                 "embedded network Post is already pending");
    while (zrtNetEnginePost(engine, 3, increment, &commands)) continue;
    EXPECT_ERROR(ZERR_AGAIN, "network worker command queue is full");
    // 700 embedded posts, which the capacity doesn't limit, and 4 commands: a configured capacity
    // of 3 makes room for four. Key 3 leads to worker 0, as 3 % 3 is 0.
    EXPECT_EQ(stats().PendingCommands, 704u);
  });
  // A stop runs what is queued, so the results can be checked without waiting.
  ASSERT_TRUE(zrtNetEngineStop(engine));
  EXPECT_EQ(commands, 4u);
  EXPECT_EQ(order.size(), posts.size());
  EXPECT_TRUE(std::is_sorted(order.begin(), order.end()));
  // The embedded post that was still pending, and the fifth command.
  EXPECT_EQ(stats().PostsRejected, 2u);
}

// A post may be queued again from its own callback, so each run leaves the worker another one to
// do.
void postAgain(znetworker* worker, ptr post) {
  zrtNetPost(worker, static_cast<znetpost*>(post), postAgain, post);
}

// Deadline 1 is long past, so the next timer is due at once. Only a timer that fired is followed
// by another: being closed by a stop ends the chain.
void scheduleAgain(znetworker* worker, uint64, znetresult result, ptr) {
  if (result == ZNET_RESULT_OK) {
    zrtNetEngineSchedule(zrtNetWorkerEngine(worker), 0, 1, scheduleAgain, nullptr);
  }
}

TEST_F(Engine, EndlessPostsAndTimersStarveNothingAndStillStop) {
  start();
  znetpost post;
  ASSERT_TRUE(zrtNetPostInit(&post) && zrtNetPost(worker, &post, postAgain, &post));
  ASSERT_TRUE(zrtNetEngineSchedule(engine, 0, 1, scheduleAgain, nullptr));
  // Shows that timers get their turn although the posts never run out.
  await([&] { return stats().TimersFired > 10; });

  SocketPair pair;
  std::atomic<size_t> events = 0;
  // Both sources use this completion, so the count reaches 2 only if the socket's event and the
  // one posted to the port each arrive once.
  znetcompletion completion{
      [](znetworker* on, const znetportevent*, ptr count) { increment(on, count); }, &events};
  onWorker([&] {
    EXPECT_TRUE(zrtNetPortReadProbe(zrtNetWorkerPort(worker), pair.near.get(),
                                    zrtNetWorkerOperationId(worker), &completion));
  });
  sendText(pair.far, "x");
  ASSERT_TRUE(zrtNetPortPost(zrtNetWorkerPort(worker), 0, &completion));
  await([&] { return events == 2; });

  // The post keeps coming back, so the queue never drains. The stop must give up with an error
  // instead of hanging, and the engine must be able to start again.
  EXPECT_FAILS(zrtNetEngineStop(engine), ZERR_STATE,
               "network worker shutdown tasks did not converge");
  EXPECT_EQ(stats().ShutdownStalls, 1u);
  EXPECT_EQ(stats().Events, 2u);
  EXPECT_TRUE(zrtNetEngineStart(engine));
}

TEST_F(Engine, UnclaimedConnectionIsClosed) {
  start();
  BoundSocket listener(ZNET_SOCKET_STREAM);
  // The accept has no completion, so nobody can take over the connection that it yields.
  onWorker(
      [&] { EXPECT_TRUE(zrtNetPortAccept(zrtNetWorkerPort(worker), listener.get(), 1, nullptr)); });
  SocketPtr client = openSocket(ZNET_SOCKET_STREAM);
  ASSERT_EQ(zrtNetSocketConnect(client.get(), &listener.address), ZNET_RESULT_OK);
  // Receiving nothing up to the end means that the engine closed its side.
  EXPECT_EQ(receiveAll(client), "");
}

TEST_F(Engine, NodeCacheReusesZeroedBlocksWithinItsBudget) {
  config.NodeCacheBytes = 128;
  start();
  auto* block = static_cast<char*>(zrtNetWorkerAlloc(worker, 100));
  // Dirties the block, so that the zeros checked below can only come from the allocator.
  std::fill_n(block, 100, 'x');
  ptr surplus = zrtNetWorkerAlloc(worker, 64);
  zrtNetWorkerFree(worker, block, 100);
  zrtNetWorkerFree(worker, surplus, 64);
  // The 100 bytes are kept as a block of 128, which uses up the budget, so the 64 are not cached.
  EXPECT_EQ(stats().NodeCachedBytes, 128u);
  EXPECT_EQ(zrtNetWorkerAlloc(worker, 128), block);
  EXPECT_EQ(std::count(block, block + 128, 0), 128);
  // The first two allocations missed and the third found the cached block.
  EXPECT_EQ(std::pair(stats().NodeCacheHits, stats().NodeCacheMisses), std::pair(1ul, 2ul));
  ASSERT_TRUE(zrtNetEngineStop(engine));
  // After a stop, a freed block must not go back into the cache.
  zrtNetWorkerFree(worker, block, 128);
  EXPECT_EQ(stats().NodeCachedBytes, 0u);
}

TEST_F(Engine, TimersEndOnceOnTheWorkerThatTheirIdentityNames) {
  config.TimerLimit = 1;
  start();
  constexpr uint64 kLong = 3600000000;
  // Added to the clock, so long a delay would wrap around.
  EXPECT_FAILS(zrtNetEngineAfter(engine, 0, UINT64_MAX - 1, record, this), ZERR_ARGUMENT);
  zrtMemDebugFailAfter(0);
  // This failure must not use up the limit of one timer per worker, or the next call on worker 0
  // would be refused.
  EXPECT_FAILS(zrtNetEngineAfter(engine, 0, kLong, record, this), ZERR_MEMORY);
  zrtMemDebugFailClear();
  EXPECT_EQ(zrtNetEngineAfter(engine, 0, kLong, record, this), 1u);
  // For the three identities here, (id - 1) % 3 is the worker: 1 gives 0, 5 gives 1 and 9 gives 2.
  EXPECT_EQ(zrtNetEngineAfter(engine, 1, kLong, record, this), 5u);
  EXPECT_FAILS(zrtNetEngineAfter(engine, 1, 0, record, this), ZERR_AGAIN,
               "network worker timer limit reached");
  // This thread is not a worker, so the form for the current worker finds nothing to cancel.
  EXPECT_FALSE(zrtNetEngineTimerCancelCurrent(engine, 5));
  // From outside, a cancel is only a request, so repeating it is accepted too. The list below
  // shows that the timer still ended once.
  EXPECT_TRUE(zrtNetEngineTimerCancel(engine, 5) && zrtNetEngineTimerCancel(engine, 5));
  await([&] { return ended == 1; });
  zdeadline deadline = zrtDeadlineAfter(3000);
  EXPECT_EQ(zrtNetEngineSchedule(engine, 2, deadline, record, this), 9u);
  await([&] { return ended == 2; });
  EXPECT_TRUE(zrtDeadlineExpired(deadline));
  ASSERT_TRUE(zrtNetEngineStop(engine));
  // Timer 1 was nowhere near due, so it is the stop that closes it, last of all.
  EXPECT_EQ(ends, (decltype(ends){
                      {5, ZNET_RESULT_CANCELLED}, {9, ZNET_RESULT_OK}, {1, ZNET_RESULT_CLOSED}}));
  EXPECT_EQ(stats().ActiveTimers, 0u);
}

TEST_F(Engine, TimersFireByDeadlineThenIdentityWhateverWasCancelled) {
  start();
  // The live timers. Sorted as pairs, they give the order in which they should fire.
  std::vector<std::pair<zdeadline, uint64>> model;
  decltype(ends) expected;
  // All deadlines are already past, but no timer can fire while this body holds the worker. So
  // every cancellation comes before the first firing.
  onWorker([&] {
    std::mt19937 random(1);
    for (int i = 0; i < 20000; i++) {
      // Only 500 different deadlines for 20000 timers, about 40 to each, so that ties are common
      // and the identity has to settle them.
      zdeadline deadline = random() % 500;
      model.emplace_back(deadline, zrtNetEngineSchedule(engine, 0, deadline, record, this));
      if (random() % 3) continue;
      // Moves a random timer to the end, where it can be removed without shifting the others.
      std::swap(model[random() % model.size()], model.back());
      uint64 id = model.back().second;
      model.pop_back();
      // On the worker itself a cancel takes effect at once, so the second one must find nothing.
      EXPECT_TRUE(zrtNetEngineTimerCancelCurrent(engine, id) &&
                  !zrtNetEngineTimerCancelCurrent(engine, id));
      expected.emplace_back(id, ZNET_RESULT_CANCELLED);
    }
  });
  std::sort(model.begin(), model.end());
  for (auto [deadline, id] : model) expected.emplace_back(id, ZNET_RESULT_OK);
  await([&] { return ended == expected.size(); });
  EXPECT_TRUE(ends == expected);
}

TEST_F(Engine, NoWakeIsLost) {
  start();
  std::atomic<size_t> ran = 0;
  // The next post waits for the last to run, so the worker keeps running dry and going idle. With
  // an endless idle wait, one lost wake would leave await() to time out.
  for (size_t i = 1; i <= rounds(2000, 300000) && !HasFailure(); i++) {
    ASSERT_TRUE(zrtNetEnginePost(engine, 0, increment, &ran));
    await([&] { return ran == i; });
  }
}

TEST_F(Engine, AcceptedWorkRunsOnceAcrossStopsAndStarts) {
  start();
  std::atomic<size_t> accepted = 0, ran = 0;
  // One for each producer, as an embedded post can't be queued twice at a time. While it is
  // pending, posting it fails and adds nothing to `accepted`.
  znetpost posts[3];
  auto onTimer = [](znetworker* on, uint64, znetresult, ptr count) { increment(on, count); };
  auto produce = [&](std::stop_token stop, znetpost* post) {
    zrtNetPostInit(post);
    for (uint64 i = 0; !stop.stop_requested(); i++) {
      uint64 timer = zrtNetEngineAfter(engine, i, i % 2000, onTimer, &ran);
      // Each call adds 1 if it was accepted and 0 if not. `ran` may be ahead of `accepted` for a
      // moment, so the two are compared only after the producers have ended.
      accepted += (timer != 0) + zrtNetEnginePost(engine, i, increment, &ran) +
                  zrtNetPost(zrtNetEngineWorker(engine, i % 3), post, increment, &ran);
      if (i % 2) zrtNetEngineTimerCancel(engine, timer);
      if (i % 16 == 0) zrtSleepUntil(zrtClock() + 20);
    }
  };
  {
    // Leaving this scope asks the producers to stop and joins them, so nothing new can arrive
    // during the last stop.
    std::vector<std::jthread> producers;
    for (znetpost& post : posts) producers.emplace_back(produce, &post);
    for (size_t round = rounds(150, 5000); round; round--) {
      // Makes sure that work was accepted since the last restart, so that each stop has something
      // to race with.
      await([&, before = accepted.load()] { return accepted > before; });
      ASSERT_TRUE(zrtNetEngineStop(engine) && zrtNetEngineStart(engine));
    }
  }
  ASSERT_TRUE(zrtNetEngineStop(engine));
  // The timer callback ignores its result, so cancelled and closed timers count as run as well.
  EXPECT_EQ(ran, accepted);
  znetenginestats total = stats();
  EXPECT_EQ(total.PostsExecuted, total.PostsAccepted);
  EXPECT_EQ(total.TimersFired + total.TimersCancelled + total.TimersClosed, total.TimersAccepted);
  EXPECT_EQ(total.PendingCommands + total.ActiveTimers, 0u);
}

TEST_F(Engine, BlockingWaitKeepsAValueThatArrivesAfterItsDeadline) {
  start();
  for (bool resolves : {true, false}) {
    async::FuturePair pair;
    ASSERT_TRUE(pair.create());
    auto wait = [&] {
      // Deadline 0 is already past, so the wait gives up at once and cancels the future.
      return net::await(pair.future, worker, 0, nullptr,
                        {net::kNetErrors, ZNET_ERROR_STREAM_READ, "read"}, "too late");
    };
    std::jthread producer([&] {
      Handle<zcancel, zrtCancelDestroy> token(zrtPromiseCancelToken(pair.promise.get()));
      // The cancellation shows that the deadline has been noticed, so a value sent from here on is
      // certainly late.
      await([&] { return zrtCancelRequested(token.get()); });
      onWorker([&] {
        EXPECT_FAILS(wait(), ZERR_STATE, "a network worker cannot block on its own operation");
      });
      if (resolves) zrtPromiseResolve(pair.promise.get(), this);
      // Without a value, dropping the promise is what ends the future and releases the waiter.
      pair.promise.reset();
    });
    if (resolves) {
      EXPECT_TRUE(wait());
      EXPECT_EQ(zrtFutureValue(pair.future.get()), this);
    } else {
      EXPECT_FAILS(wait(), ZERR_TIMEOUT, "too late");
    }
  }
}

}  // namespace
}  // namespace zrt::test
